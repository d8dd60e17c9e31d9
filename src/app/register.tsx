import { useEffect } from 'react';
import { AccountIcon } from '@/components/account/account-icon';
import { IdentityExists } from '@/components/account/sign-in/identity-exists';
import { RegisterChooser } from '@/components/account/sign-in/register-chooser';
import { SignInGate } from '@/components/account/sign-in/sign-in-gate';
import { useRegister } from '@/components/account/sign-in/use-register';
import { TwoFactorPrompt } from '@/components/account/two-factor-prompt';
import { AuthScreen, Screen } from '@/components/ui/screen';
import { Toast } from '@/components/ui/toast';
import { prefetchWalletKit } from '@/components/wallet/wallet-kit-boundary';
import { useRouteParams } from '@/hooks/use-route-params';

export default function RegisterScreen() {
  return (
    <SignInGate>
      <Register />
    </SignInGate>
  );
}

function Register() {
  const { autostart } = useRouteParams<'autostart'>();
  const { found, isBusy, toast, signIn, promptProps, enterFound } = useRegister(autostart);
  useEffect(prefetchWalletKit, []);

  return (
    <AuthScreen>
      <Screen title="创建身份">
        {found ? (
          <IdentityExists
            icon={<AccountIcon method={found.kind} size={64} />}
            message={
              found.kind === 'apple' ? '该Apple 账号已有 DID 身份' : '该 Google 账号已有 DID 身份'
            }
            onLogin={enterFound}
          />
        ) : (
          <RegisterChooser isBusy={isBusy} onSignIn={signIn} />
        )}
      </Screen>
      <TwoFactorPrompt {...promptProps} />
      <Toast {...toast} />
    </AuthScreen>
  );
}
