import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { recordWalletCreationChain } from '@/services/account/wallet-identity';
import { reactivateSignedInDevice } from '@/services/auth/local-identity';
import { generateSalt, registerWalletWithProof } from '@/services/identity';
import type { Wallet } from '@/services/identity/credential';
import { paymentError, paymentTrace } from '@/services/payment/payment-trace';
import { type ConfirmedPayment, dropPayment } from '@/services/payment/unused-payments';
import type { WalletCreationChain } from '@/services/wallet/wallet-networks';

/** Creates the identity that the fee was paid for. The wallet asks the user for two signatures. */
export async function registerWithWallet(
  wallet: Wallet,
  { flowId, ...payment }: ConfirmedPayment,
  chain: WalletCreationChain,
): Promise<Did> {
  try {
    const { did } = await registerWalletWithProof({
      ...wallet,
      ...payment,
      diagnosticId: flowId,
      salt: generateSalt(),
    });
    await dropPayment(payment);
    paymentTrace(flowId, 'screen.done', { did, txHash: payment.txHash });
    await recordWalletCreationChain(did, chain).catch(
      logFailure('[wallet-identity] registration metadata save failed', { did }),
    );
    await reactivateSignedInDevice(did);
    return did;
  } catch (error) {
    paymentTrace(flowId, 'screen.error', { phase: 'create-identity', ...paymentError(error) });
    throw error;
  }
}
