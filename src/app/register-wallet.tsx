import { useLocalSearchParams } from 'expo-router';
import { RegisterWalletScreenImpl } from '@/components/account/wallet/register-wallet-screen';
import { CentredSpinner } from '@/components/ui/spinner';
import { WalletKitBoundary } from '@/components/wallet/wallet-kit-boundary';

export default function RegisterWalletScreen() {
  const { wallet } = useLocalSearchParams<{ wallet?: string }>();
  return (
    <WalletKitBoundary fallback={<CentredSpinner />}>
      <RegisterWalletScreenImpl wallet={wallet} />
    </WalletKitBoundary>
  );
}
