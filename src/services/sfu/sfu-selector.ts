import { serverTimeNow } from '@/core/server-clock';
import { messageOf } from '@/lib/errors';
import { nowMonotonic } from '@/lib/monotonic-clock';
import { createSharedRuns } from '@/lib/shared-runs';
import { measureCallStep } from '@/services/call-media/call-step-timing';
import { httpGetJson } from '@/services/http/json-client';
import { ServiceError } from '@/services/http/service-error';
import type { SfuCandidate } from './sfu-record';

const PROBE_TTL_MS = 600_000;
const DEPRIORITIZE_MS = 300_000;
const PROBE_TIMEOUT_MS = 1500;

const REGION_PENALTY = 80;
const PARTICIPANTS_WEIGHT = 10 / 50;
const CPU_WEIGHT = 50;

/** What a media server reports about itself. */
interface SfuStat {
  livekit_up: boolean;
  /** Whether the server accepts new meetings. */
  accepting: boolean;
  participants: number;
  /** The load of the processor, from 0 to 1. Servers that send a higher value mean percent. */
  cpu: number;
  region?: string;
}

interface SfuProbe {
  candidate: SfuCandidate;
  /** The lower, the better. */
  score: number;
  stat: SfuStat;
}

interface SelectOptions {
  /** Whether to select only a server that accepts new meetings. True if missing. */
  forNewMeeting?: boolean;
  preferRegion?: string;
  diagnosticMeetingId?: string;
}

interface SelectorPorts {
  httpGetJson(baseUrl: string, path: string, options: { timeoutMs: number }): Promise<unknown>;
  now(): number;
  /** A clock that never jumps, unlike the server time, which each answer can correct. */
  stopwatch(): number;
}

/** Selects a media server for a meeting. Measures all of them first if their data is outdated. */
export function createSfuSelector({ httpGetJson, now, stopwatch }: SelectorPorts) {
  let probed: readonly SfuProbe[] = [];
  let probedAt = 0;
  const measuring = createSharedRuns<void>();
  /** Stands for the current network. What was measured before a change of it doesn't count. */
  let network = {};
  /** For each failed server, by peer id: until when the others are preferred. */
  const pushedBack = new Map<string, number>();

  const isFresh = (at = now()): boolean => probed.length > 0 && at - probedAt < PROBE_TTL_MS;

  /**
   * Measures the delay and load of one media server. Returns null if it doesn't answer, and logs
   * why.
   */
  async function probe(
    candidate: SfuCandidate,
    { preferRegion, diagnosticMeetingId = '' }: SelectOptions,
  ): Promise<SfuProbe | null> {
    const { peerId, apiUrl } = candidate;
    const ask = () => httpGetJson(apiUrl, '/stat', { timeoutMs: PROBE_TIMEOUT_MS });
    const fields = { node: peerId.slice(0, 12) };
    const sentAt = stopwatch();
    try {
      const answer = await measureCallStep(diagnosticMeetingId, 'sfu_stat_probe', ask, fields);
      const rttMs = stopwatch() - sentAt;
      const stat = Object(answer) as SfuStat;
      return { candidate, stat, score: scoreCandidate({ rttMs, stat, candidate }, preferRegion) };
    } catch (error) {
      const code = error instanceof ServiceError ? error.code : 'UNKNOWN';
      const text = `[sfu-select] 探测失败(${code}),已跳过该候选:`;
      console.warn(text, peerId, apiUrl, messageOf(error));
      return null;
    }
  }

  /**
   * Measures the delay and load of all media servers. Calls during a running measurement share its
   * result.
   */
  const measure = (candidates: readonly SfuCandidate[], options: SelectOptions): Promise<void> =>
    measuring.run('', async () => {
      const measured = network;
      const probes = await Promise.all(candidates.map((candidate) => probe(candidate, options)));
      if (network !== measured) throw new ServiceError('ERR_NETWORK', 'SFU probe network changed');
      probed = probes.filter((probe) => probe !== null);
      probedAt = now();
    });

  async function prewarm(
    candidates: readonly SfuCandidate[],
    options: SelectOptions = {},
  ): Promise<void> {
    if (!isFresh()) await measure(candidates, options);
  }

  return {
    isFresh,
    prewarm,

    /**
     * Selects the best media server. Undefined if none is usable. New candidates count only after
     * the next measurement.
     */
    async select(
      candidates: readonly SfuCandidate[],
      options: SelectOptions = {},
    ): Promise<SfuCandidate | undefined> {
      await prewarm(candidates, options);
      const { forNewMeeting = true } = options;
      const fit = probed.filter(
        ({ stat }) => stat.livekit_up === true && (stat.accepting === true || !forNewMeeting),
      );
      // The fault may have been this device's network, so a failed server is still better than none.
      // The one whose failure is longest ago comes first, so that a bad one isn't tried for ever.
      const at = now();
      const avoidedUntil = ({ candidate }: SfuProbe) => {
        const until = pushedBack.get(candidate.peerId) ?? 0;
        return until > at ? until : 0;
      };
      return fit.sort((a, b) => avoidedUntil(a) - avoidedUntil(b) || a.score - b.score)[0]
        ?.candidate;
    },

    reportFailure(peerId: string): void {
      pushedBack.set(peerId, now() + DEPRIORITIZE_MS);
    },

    /**
     * Marks the measured delays and loads of the media servers as outdated after one has failed, so
     * that they are measured again for the next meeting.
     */
    expire(): void {
      probedAt = 0;
    },

    /**
     * Forgets how fast and how busy the media servers were, because the network has changed. Failed
     * servers are still avoided for a while.
     */
    invalidate(): void {
      probed = [];
      probedAt = 0;
      network = {};
      measuring.forgetAll();
    },
  };
}

/**
 * Rates a media server by its round trip in milliseconds, plus penalties for its load and for a
 * region other than the preferred one. One with an unknown load comes last.
 */
export function scoreCandidate(
  {
    rttMs,
    stat,
    candidate,
  }: { rttMs: number; stat: SfuStat; candidate: Pick<SfuCandidate, 'region'> },
  preferRegion?: string,
): number {
  const { participants, cpu } = stat;
  if (!Number.isFinite(participants) || !Number.isFinite(cpu)) return Number.MAX_VALUE;
  const region = stat.region || candidate.region;
  const isFar = Boolean(preferRegion && region && region !== preferRegion);
  const load = cpu > 1 ? Math.min(cpu / 100, 1) : Math.max(cpu, 0);
  // Anybody can run a media server. With fewer people than none, one would win all calls.
  const people = Math.max(participants, 0);
  return rttMs + (isFar ? REGION_PENALTY : 0) + people * PARTICIPANTS_WEIGHT + load * CPU_WEIGHT;
}

export const sfuSelector = createSfuSelector({
  httpGetJson,
  now: serverTimeNow,
  stopwatch: nowMonotonic,
});
