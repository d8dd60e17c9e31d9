import { PairConfirmScreenImpl } from '@/components/account/security/pair-confirm-screen';
import { WalletKitBoundary } from '@/components/wallet/wallet-kit-boundary';

export default function PairConfirmScreen() {
  return (
    <WalletKitBoundary>
      <PairConfirmScreenImpl />
    </WalletKitBoundary>
  );
}
