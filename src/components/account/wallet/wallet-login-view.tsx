import type { ReactNode } from 'react';
import { LoggingIn } from '@/components/account/sign-in/logging-in';
import { TwoFactorPrompt } from '@/components/account/two-factor-prompt';
import { AuthScreen } from '@/components/ui/screen';
import type { useWalletLogin } from './use-wallet-login';

interface Props extends ReturnType<typeof useWalletLogin> {
  /** What to show until the wallet is connected. */
  connecting: ReactNode;
}

export function WalletLoginView({ isLoggingIn, isAsking, promptProps, connecting }: Props) {
  if (isLoggingIn && !isAsking) return <LoggingIn />;
  return (
    <AuthScreen>
      {!isAsking && connecting}
      <TwoFactorPrompt {...promptProps} />
    </AuthScreen>
  );
}
