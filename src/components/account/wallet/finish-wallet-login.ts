import { router } from 'expo-router';
import { enterIdentity } from '@/components/account/sign-in/enter-identity';
import { isAlreadyRegistered } from '@/services/auth/already-registered';
import type { RecoveryOutcome } from '@/services/identity/backup/recovery';
import type { ConnectedWallet } from '@/services/wallet/kit-wallet';

/**
 * Signs in with the identity that a wallet recovered. If there is none, opens the page that offers
 * to create one.
 */
export async function finishWalletLogin(
  outcome: RecoveryOutcome,
  { address, walletId }: Pick<ConnectedWallet, 'address' | 'walletId'>,
  /** The `wallet` parameter of `/register-wallet`, where the user can create an identity. */
  param: string,
): Promise<void> {
  if (isAlreadyRegistered(outcome)) {
    const wallet = walletId && { walletId };
    await enterIdentity(outcome, { method: 'wallet', owner: address, ...wallet });
    return;
  }
  if (outcome === 'revoked') {
    console.log('[login-wallet] 该地址 DID 已注销 → 走「尚未创建身份」分支');
  }
  const kind = outcome === 'revoked' ? 'none' : (outcome ?? 'none');
  router.replace({
    pathname: '/account-status',
    params: { kind, method: 'wallet', wallet: param },
  });
}
