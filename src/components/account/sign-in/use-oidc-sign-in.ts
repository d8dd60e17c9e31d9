import { useState } from 'react';
import { showFailure } from '@/components/account/show-failure';
import { GOOGLE_OIDC_CLIENT_IDS } from '@/core/build-config';
import { GoogleSignIn } from '@/platform/sign-in/google-sign-in';
import { withSystemUI } from '@/services/app-lock/system-ui';
import { connectApple } from '@/services/auth/apple-auth';
import { APPLE_ISSUER, GOOGLE_ISSUER, googleIdToken } from '@/services/auth/google-id-token';
import { type OidcToken, refusalOf } from '@/services/auth/oidc-token';
import type { OidcKind } from '@/services/identity/account-seed';

const ISSUERS = { google: GOOGLE_ISSUER, apple: APPLE_ISSUER };
const FAILED = { google: 'Google 登录失败', apple: 'Apple 登录失败' };

interface Options {
  /**
   * The provider puts this nonce into the token, which is then only valid with the key from which
   * the nonce was made.
   */
  nonce: string;
  /**
   * Called with the token after the sign-in. If `onToken` rejects, the user is told that the
   * sign-in has failed.
   */
  onToken: (token: OidcToken) => Promise<void>;
}

/** Signs in with Google or Apple. A second sign-in can't start while one is running. */
export function useOidcSignIn({ nonce, onToken }: Options) {
  const [isBusy, setBusy] = useState(false);
  const google = GoogleSignIn.useRequest({ clientIds: GOOGLE_OIDC_CLIENT_IDS, nonce });

  async function askApple(): Promise<string | undefined> {
    console.log(`[apple] onApple → 拉起 Sign in with Apple(nonce 长度=${nonce.length})`);
    const idToken = (await connectApple(nonce))?.idToken;
    console.log(
      idToken
        ? `[apple] 拿到 idToken(len=${idToken.length})`
        : '[apple] connectApple 无凭证(取消 / 非 iOS / 无 token)→ 静默回退',
    );
    return idToken;
  }

  async function signIn(kind: OidcKind): Promise<void> {
    if (isBusy) return;
    setBusy(true);
    try {
      const idToken =
        kind === 'google' ? googleIdToken(await withSystemUI(google.prompt)) : await askApple();
      if (idToken) await onToken({ idToken, kind, iss: ISSUERS[kind] });
    } catch (error) {
      console.warn(`[${kind}] 登录失败 ${refusalOf(error)}`);
      showFailure(FAILED[kind], error);
    }
    setBusy(false);
  }

  return { isBusy, signIn };
}
