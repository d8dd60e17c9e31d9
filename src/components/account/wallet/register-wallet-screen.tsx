import { useEffect, useState } from 'react';
import { SafeAreaView } from 'react-native-safe-area-context';
import { IdentityCreated } from '@/components/account/identity-created';
import { CreatingIdentity } from '@/components/account/sign-in/creating-identity';
import { IdentityExists } from '@/components/account/sign-in/identity-exists';
import { StepHeader } from '@/components/account/step-header';
import { TwoFactorPrompt } from '@/components/account/two-factor-prompt';
import { AuthScreen } from '@/components/ui/screen';
import { CentredSpinner } from '@/components/ui/spinner';
import { serverTimeNow } from '@/core/server-clock';
import { useT } from '@/i18n/i18n';
import { appState } from '@/platform/app-state';
import { useWalletKit } from '@/platform/wallet/wallet-kit-hooks';
import { beginSystemUI } from '@/services/app-lock/app-lock';
import { explorerAddressUrl } from '@/services/payment/explorer-links';
import { connectKitWallet } from '@/services/wallet/kit-wallet';
import { isConnectedByLink } from '@/services/wallet/wallet-connector';
import { scanChainId } from '@/services/wallet/wallet-networks';
import { walletIdOrDefault } from '@/services/wallet/wallet-spec';
import { C } from '@/theme/tokens';
import { connectWalletApp } from './connect-wallet-app';
import { PaymentConfirmationView } from './payment-confirmation-view';
import { NetworkChoiceView, SignatureView, UnrecognizedView } from './register-wallet-views';
import { RegistrationFeeView } from './registration-fee-view';
import { useRegisterWallet } from './use-register-wallet';
import { WalletConnecting } from './wallet-connecting';
import { WalletIcon } from './wallet-icon';

/**
 * `wallet` is the id of a wallet app on this phone. With "walletconnect", and always in a browser,
 * the user can choose any wallet.
 */
export function RegisterWalletScreenImpl({ wallet }: { wallet: string | undefined }) {
  const kit = useWalletKit();
  const [walletId] = useState(() => walletIdOrDefault(wallet));
  const isAnyWallet = wallet === 'walletconnect' || !isConnectedByLink(walletId);
  const walletParam = isAnyWallet ? 'walletconnect' : walletId;
  const registration = useRegisterWallet({
    walletId,
    wallet: walletParam,
    connect: (signal) => (isAnyWallet ? connectKitWallet(kit, signal) : connectWalletApp(walletId)),
  });

  const { step, back, promptProps } = registration;
  useTripsToPay(['pay', 'confirming', 'notFound'].includes(step));
  if (step === 'connecting') {
    return (
      <AuthScreen>
        {isAnyWallet ? <CentredSpinner /> : <WalletConnecting walletId={walletId} onBack={back} />}
      </AuthScreen>
    );
  }
  if (step === 'done') return <Created {...registration} />;
  return (
    <AuthScreen background={C.white}>
      <SafeAreaView style={{ flex: 1 }}>
        <Step {...registration} walletParam={walletParam} />
      </SafeAreaView>
      <TwoFactorPrompt {...promptProps} />
    </AuthScreen>
  );
}

/**
 * Keeps the app from locking for up to five minutes while the user pays the fee in another app. The
 * lock would unmount this screen, and all its steps would be lost.
 */
function useTripsToPay(isPaying: boolean): void {
  useEffect(() => {
    if (!isPaying) return;
    return appState.subscribe((state) => {
      if (state !== 'active') beginSystemUI(serverTimeNow());
    });
  }, [isPaying]);
}

type Registration = ReturnType<typeof useRegisterWallet>;

function Step({ walletParam, ...registration }: Registration & { walletParam: string }) {
  const { step, wallet, network, fee, back } = registration;
  const payer = wallet?.address ?? '';
  const payment = { fee, payer, network: network?.label ?? '', onBack: back };
  switch (step) {
    case 'detect':
      return <NetworkChoiceView {...registration} />;
    case 'exists':
      return (
        <>
          <StepHeader title="创建身份" onBack={back} />
          <IdentityExists
            icon={<WalletIcon id={wallet?.walletId ?? walletParam} size={64} />}
            message="该地址已有 DID 身份"
            onLogin={registration.enterExisting}
          />
        </>
      );
    case 'pay':
      return <RegistrationFeeView {...payment} />;
    case 'confirming':
    case 'paid':
    case 'notFound':
      return (
        <PaymentConfirmationView
          {...payment}
          step={step}
          explorerUrl={explorerAddressUrl(scanChainId(network?.payNet ?? ''), payer)}
          onContinue={registration.goToSignature}
        />
      );
    case 'received':
      return <SignatureView onSign={registration.createIdentity} onBack={back} />;
    case 'creating':
      return <CreatingIdentity />;
    default:
      return <UnrecognizedView onBack={back} />;
  }
}

function Created({ did, wallet, network, start }: Registration) {
  const t = useT();
  return (
    <IdentityCreated
      did={did}
      ownerName={wallet?.address ?? ''}
      ownerCopy={wallet?.address}
      ownerSub={t('网络 {label}', { label: network?.label ?? '' })}
      onStart={start}
    />
  );
}
