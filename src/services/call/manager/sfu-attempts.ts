import { callTag, pushLog } from '@/diagnostics/push-diag-log';
import { messageOf } from '@/lib/errors';
import { nowMonotonic } from '@/lib/monotonic-clock';
import { wait } from '@/lib/wait';
import {
  SFU_CONNECT_ATTEMPTS,
  SFU_PATIENCE_MS,
  SFU_RETRY_MS,
  SfuUnreachableError,
} from './call-manager-limits';

interface SfuStep<T> {
  /** What the log calls this step of connecting to the media server. */
  name: string;
  meetingId: string;
  /** Whether the call still needs this step. Otherwise the step isn't tried again. */
  isWanted(): boolean;
  /**
   * Ends the pause between two attempts to connect to the media server, so that nobody has to wait
   * for it after hanging up.
   */
  signal?: AbortSignal;
  run(): Promise<T>;
}

/**
 * Repeats a step of connecting to the media server until it succeeds, the call no longer needs it,
 * or it has failed for too long.
 */
export async function attemptSfu<T>({
  name,
  meetingId,
  isWanted,
  signal = new AbortController().signal,
  run,
}: SfuStep<T>): Promise<T> {
  const startedAt = nowMonotonic();
  for (let attempt = 1; ; attempt += 1) {
    try {
      return await run();
    } catch (error) {
      if (!isWanted()) throw error;
      const mid = callTag(meetingId);
      const err = messageOf(error).slice(0, 120);
      console.warn(`[call] SFU ${name} failed (attempt ${attempt})`, mid, err);
      const ctx = { mid, what: name, attempt, err };
      pushLog('call', 'warn', 'sfu-attempt-failed', { ctx });

      const pauseMs = SFU_RETRY_MS * attempt;
      const isLate = nowMonotonic() - startedAt + pauseMs > SFU_PATIENCE_MS;
      if (isLate && attempt >= SFU_CONNECT_ATTEMPTS) throw new SfuUnreachableError(attempt, error);
      await wait(pauseMs, signal);
      if (!isWanted()) throw error;
    }
  }
}
