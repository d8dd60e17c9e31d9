import { router } from 'expo-router';
import { useEffect, useState } from 'react';
import { AccountIcon } from '@/components/account/account-icon';
import { IdentityCreated } from '@/components/account/identity-created';
import { CreatingIdentity } from '@/components/account/sign-in/creating-identity';
import { AuthScreen } from '@/components/ui/screen';
import { useLockProofState } from '@/hooks/use-lock-proof-state';
import { useRouteParams } from '@/hooks/use-route-params';
import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { goHome } from '@/navigation/go-root';
import { reactivateSignedInDevice } from '@/services/auth/local-identity';
import { activateDeviceSession, refreshDeviceActive } from '@/services/e2ee/device-session';
import {
  type PendingZkRegistration,
  registerWithZkProof,
  takePendingZkRegister,
} from '@/services/identity';
import { login } from '@/state/chats';

/**
 * Identities that are being created when the app locks, or that the user hasn't entered yet. They
 * would be lost otherwise, because the sign-in for them can be used only once.
 */
const creations = new Map<string, Promise<Did>>();

/** Creates the identity for the account with which the user signed in on the previous screen. */
export default function ZkLoginScreen() {
  const { method, email } = useRouteParams<'method' | 'email'>();
  const kind = method === 'apple' ? 'apple' : 'google';
  const [creation, setCreation] = useLockProofState(creations);
  const [did, setDid] = useState<Did>();

  useEffect(() => {
    if (creation) return;
    const pending = takePendingZkRegister();
    if (pending) setCreation(createIdentity(pending));
    else router.replace('/register');
  }, [creation, setCreation]);

  useEffect(() => {
    let isLeft = false;
    creation
      ?.then((created) => {
        if (!isLeft) setDid(created);
      })
      .catch((error) => {
        logFailure('[zklogin] Identity not created:')(error);
        if (!isLeft) router.replace({ pathname: '/register-fail', params: { from: kind } });
      });
    return () => {
      isLeft = true;
    };
  }, [creation, kind]);

  async function start(created: Did) {
    await activateDeviceSession(created);
    login(kind, created, email);
    void refreshDeviceActive();
    goHome();
  }

  if (!did) {
    return (
      <AuthScreen>
        <CreatingIdentity />
      </AuthScreen>
    );
  }
  return (
    <IdentityCreated
      did={did}
      ownerIcon={<AccountIcon method={kind} size={24} />}
      ownerName={kind === 'apple' ? 'Apple 账号' : 'Google 账号'}
      ownerSub={email}
      onStart={() => start(did)}
    />
  );
}

async function createIdentity(pending: PendingZkRegistration): Promise<Did> {
  const { material, jwt, kind, iss } = pending;
  const { did } = await registerWithZkProof(material, jwt, kind, iss);
  await reactivateSignedInDevice(did);
  return did;
}
