import { Redirect } from 'expo-router';
import { useState } from 'react';
import { connectWalletApp } from '@/components/account/wallet/connect-wallet-app';
import { useWalletLogin } from '@/components/account/wallet/use-wallet-login';
import { WalletConnecting } from '@/components/account/wallet/wallet-connecting';
import { WalletLoginView } from '@/components/account/wallet/wallet-login-view';
import { useRouteParams } from '@/hooks/use-route-params';
import { goBack } from '@/navigation/go-back';
import { isConnectedByLink, reset } from '@/services/wallet/wallet-connector';
import { type WalletId, walletIdOrDefault } from '@/services/wallet/wallet-spec';

/** Recovers an identity with a wallet app on this phone. */
export default function LoginWalletScreen() {
  const { wallet } = useRouteParams<'wallet'>();
  const [walletId] = useState(() => walletIdOrDefault(wallet));
  if (!isConnectedByLink(walletId)) return <Redirect href="/login-walletconnect" />;
  return <LoginWallet walletId={walletId} />;
}

function LoginWallet({ walletId }: { walletId: WalletId }) {
  const login = useWalletLogin({
    wallet: walletId,
    connect: () => connectWalletApp(walletId),
    disconnect: reset,
  });
  return (
    <WalletLoginView
      {...login}
      connecting={<WalletConnecting walletId={walletId} onBack={goBack} />}
    />
  );
}
