import { serverTimeNow } from '@/core/server-clock';
import { messageOf } from '@/lib/errors';
import { createSharedRuns } from '@/lib/shared-runs';
import { beginCallStep, measureCallStep } from '@/services/call-media/call-step-timing';
import { ServiceError } from '@/services/http/service-error';
import { b64ToBytes } from '@/services/store/bytes';
import { hedgedRace } from '@/services/store/hedged-race';
import { postProto } from '@/services/store/post-proto';
import { base58Encode } from './peer-id';
import { getRelayRestUrlsRanked } from './relay-selector';
import { type RejectedSfu, type SfuCandidate, verifySfuRecords } from './sfu-record';

const LIMIT = 20;
const MAX_LIMIT = 50;
/**
 * Longer peer ids are cut to this size before they are converted to text. Real ones have about 40
 * bytes, but relays may send anything, and the conversion to base58 gets very slow for long input.
 */
const MAX_PEER_ID_BYTES = 128;
/** How long an answer without a valid media server is kept before the relays are asked again. */
const EMPTY_RESULT_TTL_MS = 5000;

export interface SfuLookupResult {
  /** In the order in which the relay has sent them. */
  candidates: readonly SfuCandidate[];
  rejected: readonly RejectedSfu[];
  ttlSeconds: number;
}

interface LookupOptions {
  limit?: number;
  timeoutMs?: number;
  now?: number;
  /** The meeting under which the call diagnostics list this search for media servers. */
  diagnosticMeetingId?: string;
}

interface LookupReply {
  sfus: { peer_id: string; record: string }[];
  ttl_seconds: number;
}

interface DiscoveryPorts {
  getRelayRestUrlsRanked(): Promise<readonly string[]>;
  postProto: typeof postProto;
  now(): number;
}

/** Asks the relays for the media servers. The result is kept as long as the relay says. */
export function createSfuDirectory(ports: DiscoveryPorts) {
  const { getRelayRestUrlsRanked, postProto, now: clock } = ports;
  let cached: { at: number; result: SfuLookupResult } | undefined;
  const running = createSharedRuns<SfuLookupResult>();
  /** Stands for the current network. An answer that comes after a change of it doesn't count. */
  let network = {};

  /**
   * Asks the relays, and takes the first answer with a server. An empty one may come from a relay
   * that just started.
   */
  async function discover(options: LookupOptions): Promise<SfuLookupResult> {
    const { limit = LIMIT, timeoutMs, diagnosticMeetingId: id = '' } = options;
    const body = { limit: Math.min(Math.max(1, limit), MAX_LIMIT) };
    const relays = await measureCallStep(id, 'sfu_relay_rank', getRelayRestUrlsRanked);
    return hedgedRace(relays, {
      isGood: ({ candidates, rejected }) => candidates.length + rejected.length > 0,
      nobody: new ServiceError(
        'ERR_UPSTREAM',
        '[sfu-discovery] 所有 relay 的 /v1/sfu-lookup 均不可用(≠ 网里没有 SFU)',
      ),
      async ask(relay, signal) {
        const post = () => postProto<LookupReply>(relay, '/v1/sfu-lookup', body, timeoutMs, signal);
        const attempt = relays.indexOf(relay);
        try {
          const reply = await measureCallStep(id, 'sfu_lookup_http', post, { attempt });
          return read(relay, reply, options);
        } catch (error) {
          if (!signal.aborted) {
            const why = detailOf(error);
            console.warn(`[sfu-discovery] ${relay} 的 /v1/sfu-lookup 失败(${why}),试下一台 relay`);
          }
          throw error;
        }
      },
    });
  }

  function read(
    relay: string,
    { sfus = [], ttl_seconds: ttlSeconds = 0 }: Partial<LookupReply>,
    { now, diagnosticMeetingId: id = '' }: LookupOptions,
  ): SfuLookupResult {
    const fields = { candidateCount: sfus.length };
    const finish = beginCallStep(id, 'sfu_record_verify', fields);
    try {
      // Each signature takes a moment to check, and a relay may send any number of records.
      const reported = sfus.slice(0, MAX_LIMIT).map(({ peer_id, record }) => ({
        peerId: base58Encode(b64ToBytes(peer_id).subarray(0, MAX_PEER_ID_BYTES)),
        record: b64ToBytes(record),
      }));
      const { candidates, rejected } = verifySfuRecords(reported, now);
      finish('done', { rejected: rejected.length });
      if (sfus.length === 0) {
        console.warn(
          `[sfu-discovery] ${relay} 返回空候选 —— 网里当前没有已注册的 SFU 节点(非错误)`,
        );
      }
      return { candidates, rejected, ttlSeconds };
    } catch (error) {
      finish('failed');
      throw error;
    }
  }

  const isFresh = (now = clock()): boolean =>
    cached !== undefined && now - cached.at < ttlMsOf(cached.result);

  return {
    isFresh,

    /** Returns the media servers. Calls during a running lookup share its result. */
    get(options: LookupOptions = {}): Promise<SfuLookupResult> {
      const at = options.now ?? clock();
      if (cached && isFresh(at)) return Promise.resolve(cached.result);
      return running.run('', async () => {
        const asked = network;
        const result = await discover(options);
        if (network !== asked) {
          throw new ServiceError('ERR_NETWORK', 'SFU discovery network changed');
        }
        cached = { at, result };
        return result;
      });
    },

    /**
     * Forgets the known media servers after the network has changed, because others may be
     * reachable now.
     */
    invalidate(): void {
      network = {};
      running.forgetAll();
      cached = undefined;
    },
  };
}

const ttlMsOf = ({ candidates, ttlSeconds }: SfuLookupResult): number =>
  candidates.length === 0 ? EMPTY_RESULT_TTL_MS : Math.max(0, ttlSeconds) * 1000;

const detailOf = (error: unknown): string =>
  error instanceof ServiceError ? `code=${error.code} status=${error.status}` : messageOf(error);

export const sfuDirectory = createSfuDirectory({
  getRelayRestUrlsRanked,
  postProto,
  now: serverTimeNow,
});
