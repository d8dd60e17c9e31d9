import { logFailure } from '@/lib/errors';
import { limitTime } from '@/lib/limit-time';
import { keyValue } from '@/platform/storage/key-value';
import { reset } from './wallet-connector';
import { appKit } from './wallet-kit';

/** Nobody waits longer for a connection to close. */
const END_MS = 5000;

/** So begin the names of what the package keeps: addresses, and the keys of connections. */
const KEPT = /^(wc@|WALLETCONNECT_)/;

/** Ends the connections to wallets, as far as this process has opened them, and leaves nothing of any. */
export async function forgetWallets(): Promise<void> {
  const ended = Promise.all([reset(), appKit.disconnect()]);
  await limitTime(ended, END_MS, () => new Error('disconnect 超时')).catch(
    logFailure('[wallet] 断开钱包连接失败:'),
  );
  await keyValue.removeItems((await keyValue.keys()).filter((name) => KEPT.test(name)));
}
