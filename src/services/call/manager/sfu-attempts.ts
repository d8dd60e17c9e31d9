import { callTag, pushLog } from '@/diagnostics/push-diag-log';
import { messageOf } from '@/lib/errors';
import { pause } from '@/lib/wait';
import { SFU_CONNECT_ATTEMPTS, SFU_RETRY_MS, SfuUnreachableError } from './call-manager-limits';

interface SfuStep<T> {
  /** The name of the step in the log. */
  name: string;
  meetingId: string;
  /** If this returns false, the step isn't tried again. */
  isWanted(): boolean;
  run(): Promise<T>;
}

/** Repeats a step towards the media server until it works, or the call no longer needs it. */
export async function attemptSfu<T>({ name, meetingId, isWanted, run }: SfuStep<T>): Promise<T> {
  for (let attempt = 1; ; attempt += 1) {
    try {
      return await run();
    } catch (error) {
      if (!isWanted()) throw error;
      const mid = callTag(meetingId);
      const err = messageOf(error).slice(0, 120);
      console.warn(`[call] SFU ${name} failed (${attempt}/${SFU_CONNECT_ATTEMPTS})`, mid, err);
      const ctx = { mid, what: name, attempt, of: SFU_CONNECT_ATTEMPTS, err };
      pushLog('call', 'warn', 'sfu-attempt-failed', { ctx });

      if (attempt === SFU_CONNECT_ATTEMPTS) throw new SfuUnreachableError(error);
      await pause(SFU_RETRY_MS);
      if (!isWanted()) throw error;
    }
  }
}
