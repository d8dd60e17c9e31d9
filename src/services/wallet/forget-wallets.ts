import { logFailure } from '@/lib/errors';
import { limitTime } from '@/lib/limit-time';
import { keyValue } from '@/platform/storage/key-value';
import { reset } from './wallet-connector';
import { appKit } from './wallet-kit';

/** How long to wait for the wallet connections to close. */
const END_MS = 5000;

/** Matches the wallet library's storage keys. It stores addresses and connection keys there. */
const KEPT = /^(wc@|WALLETCONNECT_)/;

/** Ends the open wallet connections, and deletes everything that the wallet library has stored. */
export async function forgetWallets(): Promise<void> {
  const ended = Promise.all([reset(), appKit.disconnect()]);
  await limitTime(ended, END_MS, () => new Error('disconnect 超时')).catch(
    logFailure('[wallet] 断开钱包连接失败:'),
  );
  await keyValue.removeItems((await keyValue.keys()).filter((name) => KEPT.test(name)));
}
