import { router } from 'expo-router';
import { useEffect, useEffectEvent, useState } from 'react';
import { showFailure } from '@/components/account/show-failure';
import { usePasswordChallenge } from '@/components/account/use-password-challenge';
import { APPLE_WEB_LOGIN_ENABLED } from '@/core/build-config';
import { NOTICE_MS, useToast } from '@/hooks/use-toast';
import { t } from '@/i18n/i18n';
import { didHex } from '@/lib/did';
import { type FoundSession, isAlreadyRegistered } from '@/services/auth/already-registered';
import { liveLocalIdentity } from '@/services/auth/local-identity';
import { inspectToken, type OidcToken, refusalOf } from '@/services/auth/oidc-token';
import { hasDeviceSession } from '@/services/e2ee/device-session';
import {
  fetchPasswordHint,
  NeedPasswordError,
  prepareZkMaterial,
  recoverOidcSession,
  setPendingZkRegister,
} from '@/services/identity';
import type { OidcKind } from '@/services/identity/account-seed';
import type { RecoveryOutcome } from '@/services/identity/backup/recovery';
import { confirmNewIdentity } from './confirm-new-identity';
import { enterIdentity } from './enter-identity';
import { useOidcSignIn } from './use-oidc-sign-in';

export interface FoundIdentity extends FoundSession {
  email: string;
  kind: OidcKind;
}

export interface PasswordChallenge extends OidcToken {
  email: string;
}

/** Creates an identity from a Google or Apple account, unless the account already has one. */
export function useRegister(autostart?: string) {
  // The key that proves a sign-in with Google or Apple. It stays the same while the screen is open,
  // because a token from them is only valid with the key from which its nonce was made.
  const [material] = useState(() => prepareZkMaterial());
  const [found, setFound] = useState<FoundIdentity | null>(null);
  const [toast, showToast] = useToast(NOTICE_MS);

  const recover = ({ idToken, kind, iss }: OidcToken, password?: string) =>
    recoverOidcSession(material, idToken, kind, iss, password);

  const { challenge, ask, promptProps } = usePasswordChallenge<PasswordChallenge>({
    retry: async (token, password) => decide(await recover(token, password), token),
  });
  const account = useOidcSignIn({ nonce: material.nonce, onToken: probe });

  async function probe(token: OidcToken): Promise<void> {
    const tag = `[oidc:${token.kind}]`;
    const { email, isOwn } = inspectToken(token, material.nonce);
    const local = isOwn ? await liveLocalIdentity(token.kind, email) : null;
    if (local) return setFound({ ...local, email, kind: token.kind });

    console.log(`${tag} 恢复探测 recoverOidcSession(prover+store)…`);
    try {
      const outcome = await recover(token);
      const next = outcome ? '有备份→提示已有账号登录' : '无备份→创建新身份';
      console.log(`${tag} 恢复探测返回 ${next}`);
      await decide(outcome, { ...token, email });
    } catch (error) {
      if (!(error instanceof NeedPasswordError)) {
        console.warn(`${tag} 恢复探测失败 ${refusalOf(error)}`);
        throw error;
      }
      console.log(`${tag} 恢复探测命中 2FA(有备份需口令)→ 弹密码框`);
      ask({ ...token, email });
    }
  }

  async function decide(outcome: RecoveryOutcome, token: PasswordChallenge): Promise<void> {
    const { idToken: jwt, kind, iss, email } = token;
    if (isAlreadyRegistered(outcome)) {
      console.log('[register] 该账号已有身份 → 提示登录(不新建),did=', didHex(outcome.did));
      const identity = { ...outcome, email, kind };
      // If this phone already has the account's identity, the user is signed in without being asked
      // first: `recover` may have replaced the phone's keys, and only `enter` saves the new ones.
      if (await hasDeviceSession(outcome.did)) await enter(identity);
      else setFound(identity);
      return;
    }
    if (outcome && !(await confirmNewIdentity(outcome))) return;
    setPendingZkRegister({ material, jwt, kind, iss });
    router.replace({ pathname: '/zklogin', params: { method: kind, email } });
  }

  const fetchHint = ({ idToken: jwt, kind: oidcKind, iss }: PasswordChallenge) =>
    fetchPasswordHint({ kind: 'oidc', material, jwt, oidcKind, iss });

  async function signIn(kind: OidcKind): Promise<void> {
    if (kind === 'apple' && !APPLE_WEB_LOGIN_ENABLED) {
      showToast(t('Apple 登录仅 iPhone 可用'), { kind: 'err' });
    } else await account.signIn(kind);
  }

  const start = useEffectEvent(signIn);
  useEffect(() => {
    if (autostart === 'google' || autostart === 'apple') void start(autostart);
  }, [autostart]);

  return {
    found,
    isBusy: account.isBusy,
    toast,
    signIn,
    promptProps: {
      ...promptProps,
      onFetchHint: challenge ? () => fetchHint(challenge) : undefined,
    },
    enterFound: () => found && enter(found).catch((error) => showFailure('登录失败', error)),
  };
}

const enter = ({ email, kind, ...identity }: FoundIdentity) =>
  enterIdentity(identity, { method: kind, owner: email });
