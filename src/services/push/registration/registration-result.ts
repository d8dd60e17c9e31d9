import { CodedError, hasCode, messageOf } from '@/lib/errors';

const LATER = 'ERR_PUSH_LATER';
const NEVER = 'ERR_PUSH_NEVER';

export type RegistrationResult =
  /** `skipped`: what the server has still holds. */
  { ok: true; skipped: boolean; ver: number } | { ok: false; reason: string; retryable: boolean };

// How a registration may end before it is done: another try may help, or not.

export const tryLater = (reason: string) => new CodedError(LATER, reason);
export const giveUp = (reason: string) => new CodedError(NEVER, reason);

/** For a step that may fail: `await load().catch(failing(tryLater, '…'))`. */
export const failing =
  (end: typeof tryLater, text: string) =>
  (error: unknown): never => {
    throw end(`${text}:${messageOf(error)}`);
  };

/** What nobody foresaw, such as a broken storage, still fails. */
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
