import { router } from 'expo-router';
import { useEffect, useState } from 'react';
import { showFailure } from '@/components/account/show-failure';
import { enterIdentity } from '@/components/account/sign-in/enter-identity';
import { useScreenSignal } from '@/hooks/use-screen-signal';
import { t } from '@/i18n/i18n';
import type { Did } from '@/lib/did';
import { hasCode } from '@/lib/errors';
import { NOBODY } from '@/lib/received-values';
import { goBack } from '@/navigation/go-back';
import { goHome } from '@/navigation/go-root';
import { showAlert } from '@/platform/alert';
import type { FoundSession } from '@/services/auth/already-registered';
import { activateDeviceSession } from '@/services/e2ee/device-session';
import { newPaymentFlowId, paymentTrace } from '@/services/payment/payment-trace';
import { dropPayment, unusedPayment } from '@/services/payment/unused-payments';
import type { ConnectedWallet } from '@/services/wallet/kit-wallet';
import { type SessionNetwork, scanChainId } from '@/services/wallet/wallet-networks';
import type { WalletId } from '@/services/wallet/wallet-spec';
import { login } from '@/state/chats';
import { registerWithWallet } from './register-with-wallet';
import { useExistingIdentity } from './use-existing-identity';
import { useRegisterWalletConnection } from './use-register-wallet-connection';
import { useRegistrationFee } from './use-registration-fee';
import { walletFailure } from './wallet-failure';

export type RegisterWalletStep =
  | 'connecting'
  | 'detect'
  | 'unrecognized'
  | 'exists'
  | 'pay'
  | 'confirming'
  | 'paid'
  | 'notFound'
  | 'received'
  | 'creating'
  | 'done';

/** The errors after which the user has to pay again, or wait until the payment is confirmed. */
const PAYMENT_REFUSALS = ['ERR_PAYMENT_NOT_CONFIRMED', 'ERR_PAYMENT_REPLAYED'];

interface Options {
  /** The wallet that the message names if connecting fails. */
  walletId: WalletId;
  /**
   * This screen's `wallet` parameter. If no identity could be created, the user can try again, and
   * the screen is opened with it once more.
   */
  wallet: string;
  /**
   * Asks the user to connect a wallet. Resolves to null if they closed the list of wallets, or
   * already know why it failed.
   */
  connect: (signal: AbortSignal) => Promise<ConnectedWallet | null>;
}

/**
 * Creates an identity that belongs to a wallet: connects the wallet, takes the payment and
 * registers.
 */
export function useRegisterWallet({ walletId, wallet: param, connect }: Options) {
  const signal = useScreenSignal();
  const [step, setStep] = useState<RegisterWalletStep>('connecting');
  const [wallet, setWallet] = useState<ConnectedWallet>();
  const [networks, setNetworks] = useState<SessionNetwork[]>([]);
  const [network, setNetwork] = useState<SessionNetwork>();
  const [existing, setExisting] = useState<FoundSession>();
  const [did, setDid] = useState<Did>(NOBODY);

  useEffect(() => paymentTrace(newPaymentFlowId(), 'screen.open'), []);

  useRegisterWalletConnection({
    ...{ walletId, signal, onLeave: goBack },
    connect: () => connect(signal),
    onUnrecognized: () => setStep('unrecognized'),
    onConnected(connected, approved) {
      setWallet(connected);
      setNetworks(approved);
      setNetwork(approved[0]);
      setStep('detect');
    },
  });

  const fee = useRegistrationFee({
    isDue: step === 'pay' || step === 'paid',
    chain: scanChainId(network?.payNet ?? ''),
    payer: wallet?.address ?? '',
    onStep: setStep,
  });

  // The wallet signs on the blockchain on which the user pays the registration fee.
  const signer = wallet &&
    network && {
      address: wallet.address,
      web3SignChallenge: (bytes: Uint8Array) => wallet.sign(bytes, `eip155:${network.chainId}`),
    };

  const check = useExistingIdentity({
    wallet: signer,
    signal,
    async onResult(found) {
      if (found) {
        setExisting(found);
        return setStep('exists');
      }
      const paid = await unusedPayment(wallet?.address ?? '');
      const paidOn = networks.find(({ payNet }) => scanChainId(payNet) === paid?.chain);
      if (!paid || !paidOn) return setStep('pay');
      setNetwork(paidOn);
      fee.resume(paid);
    },
  });

  async function createIdentity(): Promise<void> {
    if (!signer || !network) return showAlert(t('未连接钱包'), t('请先连接钱包'));
    if (!fee.payment) return setStep('notFound');
    setStep('creating');
    try {
      setDid(await registerWithWallet(signer, fee.payment, network.payNet));
      setStep('done');
    } catch (error) {
      if (signal.aborted) return;
      if (PAYMENT_REFUSALS.some((code) => hasCode(error, code))) {
        fee.refuse();
        // Only a payment that was already used is forgotten. One that isn't confirmed yet may be
        // accepted when the user comes back.
        if (hasCode(error, 'ERR_PAYMENT_REPLAYED')) await dropPayment(fee.payment);
        return setStep('notFound');
      }
      showFailure('创建身份失败', walletFailure(error));
      router.replace({ pathname: '/register-fail', params: { from: 'wallet', wallet: param } });
    }
  }

  const owner = { owner: wallet?.address, walletId: wallet?.walletId };

  return {
    ...check,
    ...{ step, wallet, networks, network, did, fee, createIdentity },
    selectNetwork: setNetwork,

    goToSignature: () => setStep('received'),

    back() {
      if (step === 'pay') return setStep('detect');
      if (!['confirming', 'paid', 'notFound', 'received'].includes(step)) return goBack();
      fee.discard();
      setStep('pay');
    },

    enterExisting: () =>
      existing &&
      enterIdentity(existing, { method: 'wallet', ...owner }).catch((error) =>
        showFailure('登录失败', error),
      ),

    async start(): Promise<void> {
      await activateDeviceSession(did);
      login('wallet', did, owner.owner, owner.walletId, network?.payNet);
      goHome();
    },
  };
}
