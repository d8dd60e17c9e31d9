import type { ReactNode } from 'react';
import { AuthScreen } from '@/components/ui/screen';
import { LoggingIn } from './logging-in';
import { TwoFactorPrompt } from './two-factor-prompt';
import type { useWalletLogin } from './use-wallet-login';

interface Props extends ReturnType<typeof useWalletLogin> {
  /** Shows until the wallet is connected. */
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
