import { RevokeScreenImpl } from '@/components/account/security/revoke-screen';
import { WalletKitBoundary, WalletKitPageHost } from '@/components/wallet/wallet-kit-boundary';

export default function RevokeScreen() {
  return (
    <WalletKitBoundary>
      <RevokeScreenImpl />
      <WalletKitPageHost />
    </WalletKitBoundary>
  );
}
