import { logFailure } from '@/lib/errors';
import { pause } from '@/lib/wait';
import { showCallNotice } from '@/services/call/device-store/call-notice';

const RETRIES_MS = [200, 1000, 3000];
const SLOW_RETRY_MS = 5000;

/**
 * Reads data of an identity from this device, and repeats this until it succeeds. If it returned
 * nothing instead, the app would create existing chats and contacts a second time. Resolves to
 * undefined if the identity is no longer signed in.
 */
export async function readAccountData<T>(
  read: () => Promise<T>,
  isCurrent: () => boolean,
): Promise<T | undefined> {
  for (let failures = 0; isCurrent(); failures += 1) {
    try {
      return await read();
    } catch (error) {
      logFailure('[account-data] not read, will be tried again:')(error);
      if (isCurrent() && failures >= RETRIES_MS.length) tellUnreadable();
    }
    await pause(RETRIES_MS[failures] ?? SLOW_RETRY_MS);
  }
  return undefined;
}

export const tellUnreadable = (): void => showCallNotice('暂时无法读取本机数据，请重新打开应用');
