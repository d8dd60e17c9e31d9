import type { MessageRowId } from './chat-records';

/** After the first attempt. */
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

/** Sending to a group fails with one of these texts until its key has come. */
export const isAwaitingGroupKey = (reason: string): boolean => /群钥未就绪|无群钥/.test(reason);

/** The relay service is still starting, so this was no attempt. */
export const isTooEarly = (reason: string): boolean =>
  reason.startsWith('ERR_SEND_HANDLER_MISSING');

/** A sender mostly comes within seconds. Without one, a text mustn't keep the phone busy. */
export const senderWaitMs = (ageMs: number): number =>
  Math.min(Math.max(ageMs / 2, BACKOFF_MS[0]), OUTBOX_TICK_MS);

/** Tries without a network cost none. The first are soon: some phones wrongly say that they have none. */
export const offlineWaitMs = (ageMs: number): number =>
  Math.min(Math.max(ageMs, BACKOFF_MS[0]), BACKOFF_MS[4]);

/** A group's store hasn't taken it, so that nobody has it. */
export const isRefusedByGroup = (reason: string): boolean =>
  /ERR_GROUP_MUTED|ERR_NOT_MEMBER/i.test(reason);

/** No further attempt could end better. */
export const isPermanentFailure = (reason: string): boolean =>
  isRefusedByGroup(reason) || /DID_REVOKED|ERR_CALL_NOT_ALLOWED/i.test(reason);

/** A message that is on its way must not go out a second time. */
export const mayRetryWhileInFlight = ({ startedAt }: { startedAt?: number }): boolean =>
  startedAt === undefined;

export const encodeOutboxPayload = ({ msgId, text }: OutboxPayload): string =>
  JSON.stringify({ msgId, text });

export function decodeOutboxPayload(stored: unknown): OutboxPayload | null {
  if (typeof stored !== 'string') return null;
  try {
    const { msgId, text } = Object(JSON.parse(stored)) as Record<string, unknown>;
    return typeof msgId === 'string' && typeof text === 'string' ? { msgId, text } : null;
  } catch {
    return null;
  }
}
