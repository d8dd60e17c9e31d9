import { useState } from 'react';
import { GOOGLE_OIDC_CLIENT_IDS } from '@/core/build-config';
import { useScreenSignal } from '@/hooks/use-screen-signal';
import { GoogleSignIn } from '@/platform/sign-in/google-sign-in';
import { useWalletKit } from '@/platform/wallet/wallet-kit-hooks';
import { withSystemUI } from '@/services/app-lock/system-ui';
import { connectApple } from '@/services/auth/apple-auth';
import { APPLE_ISSUER, GOOGLE_ISSUER, googleIdToken } from '@/services/auth/google-id-token';
import { prepareZkMaterial } from '@/services/identity';
import type { ReauthCredential } from '@/services/identity/identity-security';
import { type ConnectedWallet, connectKitWallet } from '@/services/wallet/kit-wallet';
import { isConnectedByLink, isInstalled, reset } from '@/services/wallet/wallet-connector';
import { specFor } from '@/services/wallet/wallet-spec';
import type { AuthState } from '@/state/identity-context';
import { showFailure } from './show-failure';
import { connectWalletApp } from './wallet/connect-wallet-app';

export type { ReauthCredential } from '@/services/identity/identity-security';

type Owner = Pick<AuthState, 'method' | 'owner' | 'walletId'>;

/**
 * Means that the user needs no message: they cancelled the sign-in, or have already been told why
 * it failed.
 */
export class ReauthCancelled extends Error {
  override name = 'ReauthCancelled';

  constructor() {
    super('reauth cancelled');
  }
}

/**
 * Lets the owner of an identity sign in again, with the account or wallet that owns it. Needs a
 * `WalletKitBoundary` around it.
 */
export function useReauth() {
  // The key that proves a sign-in with Google or Apple. It stays the same while the screen is open,
  // because a token from them is only valid with the key from which its nonce was made.
  const [material] = useState(() => prepareZkMaterial());
  const google = GoogleSignIn.useRequest({
    clientIds: GOOGLE_OIDC_CLIENT_IDS,
    nonce: material.nonce,
  });
  const kit = useWalletKit();
  const signal = useScreenSignal();

  async function askGoogle(): Promise<string | null> {
    if (!google.request) {
      showFailure('暂不可用', new Error('Google 验证未就绪,请稍后重试。'));
      return null;
    }
    const answer = await withSystemUI(google.prompt);
    if (answer.type !== 'error') return googleIdToken(answer);
    showFailure('Google 验证失败', answer.error);
    return null;
  }

  async function askWallet({ owner, walletId }: Owner): Promise<ConnectedWallet | null> {
    // Whether the wallet is an app on this phone that can be opened directly. Otherwise the user
    // chooses a wallet from a list, or scans a code with the phone that has it.
    const isHere = isConnectedByLink(walletId) && (await isInstalled(specFor(walletId)));
    const wallet = await (isHere
      ? connectWalletApp(walletId, { fresh: false })
      : connectKitWallet(kit, signal));
    if (!wallet || !owner || isSameAddress(wallet.address, owner)) return wallet;
    await (isHere ? reset() : kit.disconnect()).catch(() => {});
    throw new Error('连接的地址与注册地址不一致,请用注册时的钱包地址');
  }

  return {
    /**
     * Lets the owner sign in again. Fails with `ReauthCancelled` if they cancelled, or if a message
     * has already told them why it failed.
     */
    async acquire(identity: Owner): Promise<ReauthCredential> {
      const { method } = identity;
      if (method === 'wallet') {
        const { address, sign } = (await askWallet(identity)) ?? cancel();
        return { kind: 'wallet', address, web3SignChallenge: sign };
      }
      if (method === 'apple') {
        const jwt = (await connectApple(material.nonce))?.idToken ?? cancel();
        return { kind: 'oidc', material, jwt, oidcKind: 'apple', iss: APPLE_ISSUER };
      }
      const jwt = (await askGoogle()) ?? cancel();
      return { kind: 'oidc', material, jwt, oidcKind: 'google', iss: GOOGLE_ISSUER };
    },
  };
}

function cancel(): never {
  throw new ReauthCancelled();
}

const isSameAddress = (a: string, b: string): boolean =>
  a.trim().toLowerCase() === b.trim().toLowerCase();
