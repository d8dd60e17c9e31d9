import { logFailure, nothingIfDamaged } from '@/lib/errors';
import { createQueue } from '@/lib/queue';
import { kvGet, kvRemove, kvSet } from '@/state/persist';
import { REGISTRATION_PAYMENT_WINDOW_SECONDS } from './payment-match';

/** A payment that was found on a blockchain and can be used for one registration. */
export interface ConfirmedPayment {
  chain: string;
  payer: string;
  txHash: string;
  /** The id that all log lines about this payment share. */
  flowId: string;
}

const keyOf = (payer: string) => `payment.unused.v1.${payer.toLowerCase()}`;

/**
 * Returns a payment with which no identity was created yet. It is stored so that users don't have
 * to pay again after a failure: the blockchain is only searched for payments of the last half hour.
 */
export const unusedPayment = async (payer: string): Promise<ConfirmedPayment | null> =>
  ((await kvGet(keyOf(payer)).catch(
    logFailure('[register-wallet] 读取已付注册费失败:'),
  )) as ConfirmedPayment | null) ?? null;

export const keepPayment = (payment: ConfirmedPayment): Promise<void> =>
  kvSet(keyOf(payment.payer), payment).catch(logFailure('[register-wallet] 保存已付注册费失败:'));

/**
 * The hashes of payments that were used for a registration, in lower case, with the time of their
 * use. They are stored for the device and not with an identity: a payment can still be found on the
 * blockchain after its identity was deleted.
 */
type UsedPayments = Record<string, number>;

const USED_KEY = 'payment.used.v1';
const inTurn = createQueue();

/**
 * Returns the payments that were used for a registration in the last half hour. The app no longer
 * searches the blockchain for older ones, so they are deleted, and nothing stays of a deleted
 * identity.
 */
async function readUsed(): Promise<UsedPayments> {
  const stored = ((await kvGet(USED_KEY).catch(nothingIfDamaged)) as UsedPayments | null) ?? {};
  const since = Date.now() - REGISTRATION_PAYMENT_WINDOW_SECONDS * 1000;
  const listed = Object.entries(stored).filter(([, usedAt]) => usedAt > since);
  const used = Object.fromEntries(listed);
  if (listed.length < Object.keys(stored).length) {
    await (listed.length > 0 ? kvSet(USED_KEY, used) : kvRemove(USED_KEY)).catch(
      logFailure('[register-wallet] old payments not deleted:'),
    );
  }
  return used;
}

/** Returns a function that tells whether a payment was already used for a registration. */
export async function usedPayments(): Promise<(txHash: string) => boolean> {
  const used = await inTurn(readUsed).catch(
    logFailure('[register-wallet] used payments not read:'),
  );
  return (txHash) => Object.hasOwn(used ?? {}, txHash.toLowerCase());
}

/**
 * Marks a payment as used, so that it never counts for another identity. Call this when it was
 * used, or can't be used any more.
 */
export async function dropPayment({
  payer,
  txHash,
}: Pick<ConfirmedPayment, 'payer' | 'txHash'>): Promise<void> {
  await inTurn(async () => {
    await kvSet(USED_KEY, { ...(await readUsed()), [txHash.toLowerCase()]: Date.now() });
  }).catch(logFailure('[register-wallet] used payment not stored:'));
  await kvRemove(keyOf(payer)).catch(logFailure('[register-wallet] 清除已付注册费失败:'));
}
