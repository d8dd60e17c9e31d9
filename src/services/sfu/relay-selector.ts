import { serverTimeNow } from '@/core/server-clock';
import { type CodedError, logFailure, messageOf } from '@/lib/errors';
import { createSharedRuns } from '@/lib/shared-runs';
import { httpGetJson } from '@/services/http/json-client';
import { getRelays, type RelayEntry, restToUrl } from '@/services/store/relay-directory';
import { parseStat, type RelayStat, scoreRelay } from './relay-stat';

export const PROBE_TTL_MS = 600_000;
export const DEPRIORITIZE_MS = 300_000;
const PROBE_TIMEOUT_MS = 1500;
const MAX_SAMPLE_AGE_MS = 30_000;
/**
 * Message relays are scored by their delay and load, and lower is better. One of those with at most
 * this many times the best score is chosen at random, which spreads the clients.
 */
const NEAR_BEST = 1.2;

export interface RelayProbe {
  record: RelayEntry;
  rttMs: number;
  stat: RelayStat;
  /** The lower, the better. */
  score: number;
}

interface RelaySelectionPorts {
  getRelays(): Promise<readonly RelayEntry[]>;
  httpGetJson(baseUrl: string, path: string, options: { timeoutMs: number }): Promise<unknown>;
  now?(): number;
  /** A clock that never jumps, unlike the server time, which each answer can correct. */
  stopwatch?(): number;
}

export type RelaySelector = ReturnType<typeof createRelaySelector>;

/** Measures how fast and how busy the relays are, and tells which to use first. */
function createRelaySelector({
  httpGetJson,
  now = serverTimeNow,
  stopwatch = () => performance.now(),
}: Omit<RelaySelectionPorts, 'getRelays'>) {
  let probed: readonly RelayProbe[] = [];
  let probedAt = 0;
  const measuring = createSharedRuns<readonly RelayProbe[]>();
  /** Stands for the current network. What was measured before a change of it doesn't count. */
  let network = {};
  /**
   * Until when a relay that has failed comes after all others. The keys are the relays' peer ids.
   */
  const pushedBack = new Map<string, number>();

  const isFresh = (at = now()): boolean => probed.length > 0 && at - probedAt < PROBE_TTL_MS;

  const isUsable = ({ stat, record }: RelayProbe, at: number): boolean =>
    stat.accepting && (pushedBack.get(record.peerId) ?? 0) <= at;

  /**
   * Measures how fast and how busy a message relay is. Null if it gives no usable answer, or if its
   * entry in the directory has no peer id.
   */
  async function probeOne(
    record: RelayEntry,
    preferRegion?: string,
    startedAt = now(),
  ): Promise<RelayProbe | null> {
    if (!record.peerId) return null;
    const baseUrl = restToUrl(record.rest);
    const url = `${baseUrl}/v1/relay-stat`;
    const sentAt = stopwatch();
    try {
      const answer = await httpGetJson(baseUrl, '/v1/relay-stat', { timeoutMs: PROBE_TIMEOUT_MS });
      const rttMs = stopwatch() - sentAt;
      const stat = statOf(record, answer, url, startedAt);
      return (
        stat && { record, rttMs, stat, score: scoreRelay({ rttMs, stat, record }, preferRegion) }
      );
    } catch (error) {
      const { code = 'UNKNOWN' } = error as Partial<CodedError>;
      const text = `[relay-select] 探测失败(${code}),跳过该候选:`;
      console.warn(text, record.peerId, url, messageOf(error));
      return null;
    }
  }

  /**
   * Measures how fast and how busy the given message relays are. If a measurement is already
   * running, returns its result.
   */
  const probeAll = (
    relays: readonly RelayEntry[],
    { preferRegion }: { preferRegion?: string } = {},
  ): Promise<readonly RelayProbe[]> =>
    measuring.run('', async () => {
      const measured = network;
      const probes = await Promise.all(relays.map((relay) => probeOne(relay, preferRegion)));
      const usable = probes.filter((probe) => probe !== null);
      if (network === measured && usable.length > 0) {
        probed = usable;
        probedAt = now();
      }
      return usable;
    });

  return {
    isFresh,
    probeOne,
    probeAll,
    pickWeighted,
    snapshot: () => probed,

    async prewarm(
      relays: readonly RelayEntry[],
      options?: { preferRegion?: string },
    ): Promise<void> {
      if (!isFresh()) await probeAll(relays, options);
    },

    /**
     * Sorts the relays by their last measurement, the best first. Those that weren't measured
     * lately, have failed or accept no new clients come last, in their old order.
     */
    orderByScore(relays: readonly RelayEntry[], at = now()): RelayEntry[] {
      const usable = isFresh(at) ? probed.filter((probe) => isUsable(probe, at)) : [];
      const scores = new Map(usable.map(({ record, score }) => [record.peerId, score]));
      const scoreOf = ({ peerId }: RelayEntry) => scores.get(peerId) ?? Number.MAX_VALUE;
      return [...relays].sort((a, b) => scoreOf(a) - scoreOf(b));
    },

    /**
     * Returns the current relay if it is good, otherwise a random good one. If no good one is
     * known, returns `currentPeerId`, which is "" by default.
     */
    preferredPeerId(
      relays: readonly RelayEntry[],
      { currentPeerId = '', rng = Math.random }: { currentPeerId?: string; rng?(): number } = {},
      at = now(),
    ): string {
      if (!isFresh(at)) return currentPeerId;
      const known = new Set(relays.map(({ peerId }) => peerId));
      const eligible = probed.filter(
        (probe) => known.has(probe.record.peerId) && isUsable(probe, at),
      );
      if (eligible.some(({ record }) => record.peerId === currentPeerId)) return currentPeerId;
      return pickWeighted(eligible, rng)?.record.peerId ?? currentPeerId;
    },

    reportFailure(peerId: string, at = now()): void {
      if (peerId) pushedBack.set(peerId, at + DEPRIORITIZE_MS);
    },

    /** Forgets how fast and how busy the relays were. Call this when the network has changed. */
    invalidate(): void {
      probed = [];
      probedAt = 0;
      network = {};
      measuring.forgetAll();
    },
  };
}

export function createRelaySelection({ getRelays, ...ports }: RelaySelectionPorts) {
  const relaySelector = createRelaySelector(ports);

  return {
    relaySelector,

    /**
     * Measures how fast and how busy the relays are, if the last measurement is outdated. Never
     * fails.
     */
    prewarmRelays: (): Promise<void> =>
      getRelays()
        .then((relays) => relaySelector.prewarm(relays))
        .catch(logFailure('[relay-select] prewarm_failed', {})),

    /** The base addresses of the relays, the best first. */
    getRelayRestUrlsRanked: async (): Promise<string[]> =>
      relaySelector.orderByScore(await getRelays()).map(({ rest }) => restToUrl(rest)),
  };
}

function statOf(
  { peerId }: RelayEntry,
  answer: unknown,
  url: string,
  startedAt: number,
): RelayStat | null {
  const stat = parseStat(answer);
  if (!stat) {
    console.warn('[relay-select] /v1/relay-stat 响应解析失败,跳过:', peerId, url);
    return null;
  }
  if (stat.peerId !== peerId) {
    const ids = [`记录=${peerId}`, `响应=${stat.peerId}`];
    console.warn('[relay-select] peerId 不匹配(串台),丢弃:', ...ids, url);
    return null;
  }
  const ageMs = startedAt - stat.sampledAt;
  if (ageMs > MAX_SAMPLE_AGE_MS) {
    console.warn('[relay-select] 快照陈旧,丢弃:', peerId, `age=${ageMs}ms`);
    return null;
  }
  return stat;
}

/** Picks one of the good relays at random. Better ones are more likely. */
function pickWeighted(probes: readonly RelayProbe[], rng: () => number): RelayProbe | undefined {
  const best = Math.min(...probes.map(({ score }) => score));
  const band = probes.filter(({ score }) => score <= best * NEAR_BEST);
  const weightOf = ({ score }: RelayProbe) => 1 / Math.max(score, 0.000001);

  let left = rng() * band.reduce((sum, probe) => sum + weightOf(probe), 0);
  for (const probe of band) {
    left -= weightOf(probe);
    if (left <= 0) return probe;
  }
  return band.at(-1);
}

export const { relaySelector, prewarmRelays, getRelayRestUrlsRanked } = createRelaySelection({
  getRelays,
  httpGetJson,
});
