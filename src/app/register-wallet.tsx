import { RegisterWalletScreenImpl } from '@/components/account/wallet/register-wallet-screen';
import { CentredSpinner } from '@/components/ui/spinner';
import { WalletKitBoundary } from '@/components/wallet/wallet-kit-boundary';
import { useRouteParams } from '@/hooks/use-route-params';

export default function RegisterWalletScreen() {
  const { wallet } = useRouteParams<'wallet'>();
  return (
    <WalletKitBoundary fallback={<CentredSpinner />}>
      <RegisterWalletScreenImpl wallet={wallet} />
    </WalletKitBoundary>
  );
}
