import { router } from 'expo-router';
import { useEffect, useState } from 'react';
import { AccountIcon } from '@/components/account/account-icon';
import { IdentityCreated } from '@/components/account/identity-created';
import { CreatingIdentity } from '@/components/account/sign-in/creating-identity';
import { AuthScreen } from '@/components/ui/screen';
import { useRouteParams } from '@/hooks/use-route-params';
import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { goHome } from '@/navigation/go-root';
import { reactivateSignedInDevice } from '@/services/auth/local-identity';
import { activateDeviceSession, refreshDeviceActive } from '@/services/e2ee/device-session';
import { registerWithZkProof, takePendingZkRegister } from '@/services/identity';
import { login } from '@/state/chats';

/** Creates the identity for the account with which the user signed in on the previous screen. */
export default function ZkLoginScreen() {
  const { method, email } = useRouteParams<'method' | 'email'>();
  const kind = method === 'apple' ? 'apple' : 'google';
  const [did, setDid] = useState<Did>();

  useEffect(() => {
    const pending = takePendingZkRegister();
    if (!pending) return router.replace('/register');

    let isLeft = false;
    async function create({ material, jwt, kind, iss }: typeof pending & object) {
      const created = await registerWithZkProof(material, jwt, kind, iss);
      await reactivateSignedInDevice(created.did);
      if (!isLeft) setDid(created.did);
    }
    create(pending).catch((error) => {
      logFailure('[zklogin] 创建身份失败 → register-fail:')(error);
      if (!isLeft) router.replace({ pathname: '/register-fail', params: { from: kind } });
    });
    return () => {
      isLeft = true;
    };
  }, [kind]);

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
