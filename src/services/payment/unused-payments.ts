import { logFailure } from '@/lib/errors';
import { kvGet, kvRemove, kvSet } from '@/state/persist';

/** A payment that was found on the chain and can be used for one registration. */
export interface ConfirmedPayment {
  chain: string;
  payer: string;
  txHash: string;
  /** The id that all log lines about this payment share. */
  flowId: string;
}

const keyOf = (payer: string) => `payment.unused.v1.${payer.toLowerCase()}`;

/**
 * Returns a payment whose identity hasn't been created yet. It is stored so that users don't have
 * to pay again after a failure: the chain is only searched for the last half hour.
 */
export const unusedPayment = async (payer: string): Promise<ConfirmedPayment | null> =>
  ((await kvGet(keyOf(payer)).catch(
    logFailure('[register-wallet] 读取已付注册费失败:'),
  )) as ConfirmedPayment | null) ?? null;

export const keepPayment = (payment: ConfirmedPayment): Promise<void> =>
  kvSet(keyOf(payment.payer), payment).catch(logFailure('[register-wallet] 保存已付注册费失败:'));

/** Hashes of used payments, in lower case. The scan service keeps listing them for half an hour. */
const used = new Set<string>();

export const isUsedPayment = (txHash: string): boolean => used.has(txHash.toLowerCase());

/** Call this when the payment was used for an identity, or can't be used any more. */
export function dropPayment({
  payer,
  txHash,
}: Pick<ConfirmedPayment, 'payer' | 'txHash'>): Promise<void> {
  used.add(txHash.toLowerCase());
  return kvRemove(keyOf(payer)).catch(logFailure('[register-wallet] 清除已付注册费失败:'));
}
