import { useLocalSearchParams } from 'expo-router';
import { RevokeDeviceFlow } from '@/components/account/security/revoke-device-flow';
import { WalletKitBoundary } from '@/components/wallet/wallet-kit-boundary';
import { goBack } from '@/navigation/go-back';

export default function RevokeDeviceScreen() {
  const { signerPub, current } = useLocalSearchParams<{ signerPub?: string; current?: string }>();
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
