import { messageOf } from '@/lib/errors';

/** Codes that relays put into their error messages, with the failure that each code stands for. */
const CLASSES = [
  ['ERR_CONN_RATE_LIMITED', 'conn-rate-limited'],
  ['ERR_RATE_LIMITED', 'rate-limited'],
  ['ERR_CALL_NOT_ALLOWED', 'call-not-allowed'],
  ['ERR_RLN_REJECTED', 'rln-rejected'],
  ['ERR_BAD_REQUEST', 'bad-request'],
] as const;

export type LightPushFailure = (typeof CLASSES)[number][1] | 'unknown';

export function classifyLightPushFailure(error: unknown): LightPushFailure {
  const message = messageOf(error);
  return CLASSES.find(([code]) => message.includes(code))?.[1] ?? 'unknown';
}

/** Whether a relay refused an invite because the callee doesn't accept calls from this user. */
export const isCallGateRejection = (error: unknown): boolean =>
  classifyLightPushFailure(error) === 'call-not-allowed';

/** Whether sending the message again would fail in the same way. */
export const isPermanentLightPushFailure = (failure: LightPushFailure): boolean =>
  failure === 'call-not-allowed';
