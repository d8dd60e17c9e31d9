import { hasCode, messageOf } from '@/lib/errors';

/**
 * Each step towards a media server is tried at least this many times, even if that takes longer
 * than `SFU_PATIENCE_MS`.
 */
export const SFU_CONNECT_ATTEMPTS = 3;
/**
 * The first pause between two attempts to reach a media server. Each further one is longer by the
 * same time.
 */
export const SFU_RETRY_MS = 300;
/**
 * How long the app goes on trying to reach a media server. Phones often lose their network for some
 * seconds.
 */
export const SFU_PATIENCE_MS = 10_000;

/**
 * How long an invite rings. The server sets this duration, and invites with another one are
 * refused.
 */
export const DEFAULT_RING_TIMEOUT_MS = 60_000;
/** How long it may take from the answer until sound flows in both directions. */
export const CALL_CONNECT_TIMEOUT_MS = 60_000;

/**
 * How many entries a `createBoundedSet` keeps. Such a set remembers, for example, which signals
 * have arrived.
 */
export const SEEN_EVENTS_CAPACITY = 512;

/** The `lastError` of calls that couldn't be connected in time. */
export const CALL_CONNECT_TIMEOUT_REASON = 'connect_timeout';
export const SFU_UNREACHABLE_REASON = 'sfu_unreachable';
/** The `lastError` of calls to an identity that is deactivated. */
const PEER_DEACTIVATED_REASON = 'peer_deactivated';

export class SfuUnreachableError extends Error {
  override name = 'SfuUnreachableError';

  constructor(
    attempts: number,
    readonly reason: unknown,
  ) {
    super(`SFU unreachable after ${attempts} attempts: ${messageOf(reason)}`);
  }
}

/**
 * The text for the call's `lastError` if the peer's identity is deactivated or the media server was
 * unreachable. Undefined for other errors.
 */
export function unreachableReason(error: unknown): string | undefined {
  if (hasCode(error, 'ERR_DID_REVOKED')) return PEER_DEACTIVATED_REASON;
  return error instanceof SfuUnreachableError ||
    // The meeting's channel was closed, lost its connection, or got no answer in time.
    ['TIMEOUT', 'DISCONNECTED', 'CLOSED'].some((code) => hasCode(error, code))
    ? SFU_UNREACHABLE_REASON
    : undefined;
}
