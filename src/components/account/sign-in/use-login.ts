import { router } from 'expo-router';
import { useState } from 'react';
import { usePasswordChallenge } from '@/components/account/use-password-challenge';
import { didHex } from '@/lib/did';
import { isAlreadyRegistered } from '@/services/auth/already-registered';
import { canFastLocalLogin } from '@/services/auth/fast-local-login';
import { inspectToken, type OidcToken, refusalOf } from '@/services/auth/oidc-token';
import { hasDeviceSession, refreshDeviceActive } from '@/services/e2ee/device-session';
import {
  fetchPasswordHint,
  NeedPasswordError,
  prepareZkMaterial,
  recoverOidcSession,
} from '@/services/identity';
import type { RecoveryOutcome } from '@/services/identity/backup/recovery';
import { authSnapshot, getLocalIdentity, login } from '@/state/chats';
import { enterIdentity } from './enter-identity';
import { useOidcSignIn } from './use-oidc-sign-in';

interface EmailToken extends OidcToken {
  email: string;
}

/** Recovers the identity that belongs to a Google or Apple account. */
export function useLogin() {
  // The key that proves a sign-in with Google or Apple. The token from the sign-in contains a nonce
  // made from this key, so another attempt with the same token needs the same key.
  const [material] = useState(() => prepareZkMaterial());
  const [isLoggingIn, setLoggingIn] = useState(false);

  const recover = ({ idToken, kind, iss }: OidcToken, password?: string) =>
    recoverOidcSession(material, idToken, kind, iss, password);

  const { challenge, ask, promptProps } = usePasswordChallenge<EmailToken>({
    retry: async (token, password) => finish(await recover(token, password), token),
  });

  const { signIn } = useOidcSignIn({
    nonce: material.nonce,
    async onToken(token) {
      setLoggingIn(true);
      // After a success the spinner stays until the next screen covers this one.
      const isLeaving = await handleToken(token).catch((error) => {
        setLoggingIn(false);
        throw error;
      });
      if (!isLeaving) setLoggingIn(false);
    },
  });

  async function handleToken(token: OidcToken): Promise<boolean> {
    const tag = `[oidc:${token.kind}]`;
    const { email, isOwn } = inspectToken(token, material.nonce);
    if (token.kind === 'google' && isOwn && (await enterLocally(email))) return true;

    console.log(`${tag} 无本机快登条件 → 开始 recoverOidcSession(prover+store)…`);
    try {
      const outcome = await recover(token);
      const next = outcome ? '有备份→恢复会话' : '无备份→引导创建';
      console.log(`${tag} recover 返回 ${next} → finishLogin`);
      return await finish(outcome, { ...token, email });
    } catch (error) {
      if (!(error instanceof NeedPasswordError)) {
        console.warn(`${tag} recover 失败 ${refusalOf(error)}`);
        throw error;
      }
      console.log(`${tag} recover 命中 2FA(store 有备份需口令)→ 弹密码框`);
      ask({ ...token, email });
      return false;
    }
  }

  const fetchHint = ({ idToken: jwt, kind: oidcKind, iss }: OidcToken) =>
    fetchPasswordHint({ kind: 'oidc', material, jwt, oidcKind, iss });

  return {
    isLoggingIn,
    signIn,
    promptProps: {
      ...promptProps,
      onFetchHint: challenge ? () => fetchHint(challenge) : undefined,
    },
  };
}

/**
 * Signs in without the servers, with the keys of the last identity, which are still on the phone.
 */
async function enterLocally(email: string): Promise<boolean> {
  const local = await getLocalIdentity();
  if (!local) return false;
  const { loggedIn, did } = authSnapshot();
  const isSignedIn = loggedIn && didHex(did) === didHex(local.did);
  const hasSession = await hasDeviceSession(local.did);
  if (!canFastLocalLogin(local, email, hasSession, isSignedIn)) return false;

  console.log('[oidc:google] 命中本机快登 → 直接进 /sync');
  login('google', local.did, local.owner);
  void refreshDeviceActive();
  router.replace('/sync');
  return true;
}

/**
 * Signs in with the recovered identity. If there is none, opens the page that says why, and
 * resolves to false.
 */
async function finish(outcome: RecoveryOutcome, { kind, email }: EmailToken): Promise<boolean> {
  if (isAlreadyRegistered(outcome)) {
    await enterIdentity(outcome, { method: kind, owner: email });
    return true;
  }
  const status = outcome === 'revoked' ? 'cooldown' : (outcome ?? 'none');
  router.push({ pathname: '/account-status', params: { kind: status, method: kind } });
  return false;
}
