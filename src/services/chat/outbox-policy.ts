import { storedMessageName } from '@/lib/received-values';
import type { MessageRowId } from './chat-records';

/** The number of further attempts after the first one. */
export const OUTBOX_MAX_RETRY = 5;
export const OUTBOX_TICK_MS = 10_000;
export const KEY_WAIT_POLL_MS = 10_000;
export const KEY_WAIT_CAP_MS = 30 * 60_000;

const BACKOFF_MS = [1000, 4000, 15_000, 60_000, 300_000] as const;

export interface OutboxPayload {
  msgId: MessageRowId;
  text: string;
}

export const backoffMs = (retries: number): number =>
  BACKOFF_MS[Math.min(Math.max(retries, 0), BACKOFF_MS.length - 1)] ?? BACKOFF_MS[0];

export const canRetry = (retries: number): boolean => retries < OUTBOX_MAX_RETRY;

/** Whether sending to a group failed because its key hasn't arrived yet. */
export const isAwaitingGroupKey = (reason: string): boolean =>
  /^ERR_(?:NO_GROUP_KEY|GROUP_KEY_REPLACED)\b/.test(reason);

/**
 * Whether a message wasn't even tried, because the relay service was still starting, or because the
 * relay refuses everything and another text is being tried. Such a failure doesn't use up one of
 * the limited attempts to send.
 */
export const isTooEarly = (reason: string): boolean =>
  /^ERR_(?:SEND_HANDLER_MISSING|RELAY_REFUSES)\b/.test(reason);

/**
 * The time until the next attempt to send after one that came too early. It grows with `ageMs`, the
 * age of the text, edit or reaction, so that the attempts don't keep the phone busy.
 */
export const senderWaitMs = (ageMs: number): number =>
  Math.min(Math.max(ageMs / 2, BACKOFF_MS[0]), OUTBOX_TICK_MS);

/**
 * The time until the next attempt while the phone has no network. These attempts aren't counted.
 * The first ones come soon, because some phones wrongly report that they have no network.
 */
export const offlineWaitMs = (ageMs: number): number =>
  Math.min(Math.max(ageMs, BACKOFF_MS[0]), BACKOFF_MS[4]);

/**
 * Whether a text failed because the user is muted in the group or isn't a member. The other members
 * don't see such a text.
 */
export const isRefusedByGroup = (reason: string): boolean =>
  /ERR_GROUP_MUTED|ERR_NOT_MEMBER/i.test(reason);

/** Whether a text failed because the identity that it was written to is deactivated. */
export const isToNobody = (reason: string): boolean => /DID_REVOKED/i.test(reason);

/** Whether a text, edit or reaction that failed for this reason would fail again. */
export const isPermanentFailure = (reason: string): boolean =>
  isRefusedByGroup(reason) || isToNobody(reason) || /ERR_CALL_NOT_ALLOWED/i.test(reason);

/**
 * Whether the outbox may send a text now. While an earlier attempt is running, which began at
 * `startedAt`, it may not, because the text would be sent twice.
 */
export const mayRetryWhileInFlight = ({ startedAt }: { startedAt?: number }): boolean =>
  startedAt === undefined;

export const encodeOutboxPayload = ({ msgId, text }: OutboxPayload): string =>
  JSON.stringify({ msgId, text });

export function decodeOutboxPayload(stored: unknown): OutboxPayload | null {
  if (typeof stored !== 'string') return null;
  try {
    const { msgId, text } = Object(JSON.parse(stored)) as Record<string, unknown>;
    if (typeof msgId !== 'string' || typeof text !== 'string') return null;
    return { msgId: storedMessageName(msgId), text };
  } catch {
    return null;
  }
}
