import { messageOf } from '@/lib/errors';
import { nowMonotonic } from '@/lib/monotonic-clock';
import { showCallNotice } from '@/services/call/device-store/call-notice';

/**
 * Browsers report every failed write as an I/O error, and a full disk is nearly always the cause.
 */
const IS_FULL = /disk is full|disk I\/O error/;
const QUIET_MS = 10_000;
/** The wait before a failed write is tried again. */
export const FULL_MS = 10_000;

export const isDiskFull = (error: unknown): boolean => IS_FULL.test(messageOf(error));

let toldAt = Number.NEGATIVE_INFINITY;

/**
 * Tells the user that the disk is full. Otherwise new messages would look normal and be gone at the
 * next start.
 */
export function tellIfDiskFull(error: unknown): void {
  const now = nowMonotonic();
  if (!isDiskFull(error) || now - toldAt < QUIET_MS) return;
  toldAt = now;
  showCallNotice('存储空间不足，请清理后重试');
}

/**
 * Tries a deletion again later. The user may be deleting to free space, and the messages would
 * reappear at the next start.
 */
export function againIfDiskFull(error: unknown, deleteAgain: () => void): void {
  tellIfDiskFull(error);
  if (isDiskFull(error)) setTimeout(deleteAgain, FULL_MS);
}
