import { messageOf } from '@/lib/errors';

/** Relays put a code into their message. The first that is found counts, and one holds another. */
const CLASSES = [
  ['ERR_CONN_RATE_LIMITED', 'conn-rate-limited'],
  ['ERR_RATE_LIMITED', 'rate-limited'],
  ['ERR_CALL_NOT_ALLOWED', 'call-not-allowed'],
  ['ERR_RLN_REJECTED', 'rln-rejected'],
  ['ERR_BAD_REQUEST', 'bad-request'],
] as const;

export type LightPushFailure = (typeof CLASSES)[number][1] | 'unknown';

/** Why a relay has not taken a message. */
export function classifyLightPushFailure(error: unknown): LightPushFailure {
  const message = messageOf(error);
  return CLASSES.find(([code]) => message.includes(code))?.[1] ?? 'unknown';
}

/** Whether there is no use in trying again. */
export const isPermanentLightPushFailure = (failure: LightPushFailure): boolean =>
  failure === 'call-not-allowed';
