import { GOOGLE_OIDC_CLIENT_IDS } from '@/core/build-config';
import { signInAs } from '@/platform/sign-in/auth-browser.node';
import { GoogleSignIn } from '@/platform/sign-in/google-sign-in';
import { connectApple } from '@/services/auth/apple-auth';
import type { OidcKind } from '@/services/identity/account-seed';
import { prepareZkMaterial } from '@/services/identity/zk-material';

/**
 * Signs in on the page of Google or Apple, as the app's screens do. Returns the parameters for
 * `recoverOidcSession` and `registerWithZkProof`. The last one, the issuer, is empty, because the
 * token itself names it.
 */
export async function signInWith(kind: OidcKind, address: string) {
  const material = prepareZkMaterial();
  signInAs(address);
  const idToken = await (kind === 'google' ? askGoogle : askApple)(material.nonce);
  if (!idToken) throw new Error(`${kind} gave no id token`);
  return [material, idToken, kind, ''] as const;
}

async function askGoogle(nonce: string) {
  const request = { clientIds: GOOGLE_OIDC_CLIENT_IDS, nonce };
  const answer = await GoogleSignIn.start(request).prompt();
  if (answer.type === 'error') throw answer.error;
  return answer.type === 'success' && answer.idToken;
}

const askApple = async (nonce: string) => (await connectApple(nonce))?.idToken;
