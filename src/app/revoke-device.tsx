import { RevokeDeviceFlow } from '@/components/account/security/revoke-device-flow';
import { WalletKitBoundary } from '@/components/wallet/wallet-kit-boundary';
import { useRouteParams } from '@/hooks/use-route-params';
import { goBack } from '@/navigation/go-back';

export default function RevokeDeviceScreen() {
  const { signerPub, current } = useRouteParams<'signerPub' | 'current'>();
  return (
    <WalletKitBoundary>
      <RevokeDeviceFlow
        signerPub={signerPub}
        isCurrent={current === '1'}
        onClose={goBack}
        onRemoved={goBack}
      />
    </WalletKitBoundary>
  );
}
