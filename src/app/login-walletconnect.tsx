import { useWalletLogin } from '@/components/account/wallet/use-wallet-login';
import { WalletLoginView } from '@/components/account/wallet/wallet-login-view';
import { CentredSpinner } from '@/components/ui/spinner';
import { WalletKitBoundary } from '@/components/wallet/wallet-kit-boundary';
import { useWalletKit } from '@/platform/wallet/wallet-kit-hooks';
import { connectKitWallet } from '@/services/wallet/kit-wallet';

/** Recovers an identity with any wallet that the user connects. */
export default function LoginWalletConnectScreen() {
  return (
    <WalletKitBoundary fallback={<CentredSpinner />}>
      <LoginWalletConnect />
    </WalletKitBoundary>
  );
}

function LoginWalletConnect() {
  const kit = useWalletKit();
  const login = useWalletLogin({
    wallet: 'walletconnect',
    connect: (signal) => connectKitWallet(kit, signal),
    disconnect: kit.disconnect,
  });
  return <WalletLoginView {...login} connecting={<CentredSpinner />} />;
}
