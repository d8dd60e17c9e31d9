import { TwoFactorScreenImpl } from '@/components/account/security/two-factor-screen';
import { WalletKitBoundary } from '@/components/wallet/wallet-kit-boundary';

export default function TwoFactorScreen() {
  return (
    <WalletKitBoundary>
      <TwoFactorScreenImpl />
    </WalletKitBoundary>
  );
}
