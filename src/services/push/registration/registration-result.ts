import { CodedError, hasCode, messageOf } from '@/lib/errors';

const LATER = 'ERR_PUSH_LATER';
const NEVER = 'ERR_PUSH_NEVER';

export type RegistrationResult =
  /** `skipped`: the store already has this phone's current data, so none was sent. */
  { ok: true; skipped: boolean; ver: number } | { ok: false; reason: string; retryable: boolean };

// Errors of a failed registration: `tryLater` if another attempt may succeed, `giveUp` if not.

export const tryLater = (reason: string) => new CodedError(LATER, reason);
export const giveUp = (reason: string) => new CodedError(NEVER, reason);

/**
 * Turns any error of one step into `tryLater` or `giveUp`, for example `await
 * load().catch(failing(tryLater, '…'))`.
 */
export const failing =
  (end: typeof tryLater, text: string) =>
  (error: unknown): never => {
    throw end(`${text}:${messageOf(error)}`);
  };

/**
 * Turns the errors `tryLater` and `giveUp` into results. Unexpected ones, such as a broken storage,
 * are still thrown.
 */
export async function resultOf(
  registration: Promise<{ skipped: boolean; ver: number }>,
  log: (reason: string, retryable: boolean) => void,
): Promise<RegistrationResult> {
  try {
    return { ok: true, ...(await registration) };
  } catch (error) {
    const retryable = hasCode(error, LATER);
    if (!retryable && !hasCode(error, NEVER)) throw error;
    const reason = messageOf(error);
    log(reason, retryable);
    return { ok: false, reason, retryable };
  }
}
