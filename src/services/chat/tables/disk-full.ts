import { messageOf } from '@/lib/errors';
import { nowMonotonic } from '@/lib/monotonic-clock';
import { showCallNotice } from '@/services/call/store/call-notice';

/** Browsers give no reason for what they don't write, and hardly ever have another one. */
const IS_FULL = /disk is full|disk I\/O error/;
const QUIET_MS = 10_000;
/** After this, what found no space is tried again. */
export const FULL_MS = 10_000;

export const isDiskFull = (error: unknown): boolean => IS_FULL.test(messageOf(error));

let toldAt = Number.NEGATIVE_INFINITY;

/** What memory alone has is gone at the next start, although it stands on the screen like all else. */
export function tellIfDiskFull(error: unknown): void {
  const now = nowMonotonic();
  if (!isDiskFull(error) || now - toldAt < QUIET_MS) return;
  toldAt = now;
  showCallNotice('存储空间不足，请清理后重试');
}

/** For deletions: people may be making space with them, and would see it all again at the next start. */
export function againIfDiskFull(error: unknown, deleteAgain: () => void): void {
  tellIfDiskFull(error);
  if (isDiskFull(error)) setTimeout(deleteAgain, FULL_MS);
}
