import { logFailure } from '@/lib/errors';
import { kvGet, kvRemove, kvSet } from '@/state/persist';

/** Found on the chain, and good for one registration. */
export interface ConfirmedPayment {
  chain: string;
  payer: string;
  txHash: string;
  /** Under which the payment is traced. */
  flowId: string;
}

const keyOf = (payer: string) => `payment.unused.v1.${payer.toLowerCase()}`;

/**
 * What an address has paid for an identity that isn't made yet. Whoever comes back after a failure
 * must not pay again, and the chain is searched for the last half hour only.
 */
export const unusedPayment = async (payer: string): Promise<ConfirmedPayment | null> =>
  ((await kvGet(keyOf(payer)).catch(
    logFailure('[register-wallet] 读取已付注册费失败:'),
  )) as ConfirmedPayment | null) ?? null;

export const keepPayment = (payment: ConfirmedPayment): Promise<void> =>
  kvSet(keyOf(payment.payer), payment).catch(logFailure('[register-wallet] 保存已付注册费失败:'));

/** Hashes, in lower case. For half an hour the chain's list shows them among the others. */
const used = new Set<string>();

export const isUsedPayment = (txHash: string): boolean => used.has(txHash.toLowerCase());

/** It made an identity, or will never make one. */
export function dropPayment({
  payer,
  txHash,
}: Pick<ConfirmedPayment, 'payer' | 'txHash'>): Promise<void> {
  used.add(txHash.toLowerCase());
  return kvRemove(keyOf(payer)).catch(logFailure('[register-wallet] 清除已付注册费失败:'));
}
