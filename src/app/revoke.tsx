import { RevokeScreenImpl } from '@/components/account/security/revoke-screen';
import { WalletKitBoundary } from '@/components/wallet/wallet-kit-boundary';

export default function RevokeScreen() {
  return (
    <WalletKitBoundary>
      <RevokeScreenImpl />
    </WalletKitBoundary>
  );
}
