import { router } from 'expo-router';
import { useEffect, useState } from 'react';
import { useScreenSignal } from '@/hooks/use-screen-signal';
import { t } from '@/i18n/i18n';
import type { Did } from '@/lib/did';
import { hasCode, logFailure, messageOf } from '@/lib/errors';
import { wait } from '@/lib/wait';
import { goBack } from '@/navigation/go-back';
import { goHome } from '@/navigation/go-root';
import { showAlert } from '@/platform/alert';
import { recordWalletCreationChain } from '@/services/account/wallet-identity';
import { type FoundSession, isAlreadyRegistered } from '@/services/auth/already-registered';
import { keepSignedInSession, liveLocalIdentity } from '@/services/auth/local-identity';
import { activateDeviceSession } from '@/services/e2ee/device-session';
import {
  fetchPasswordHint,
  generateSalt,
  NeedPasswordError,
  recoverWalletSession,
  registerWalletWithProof,
} from '@/services/identity';
import type { RecoveryOutcome } from '@/services/identity/recovery';
import { newPaymentFlowId, paymentError, paymentTrace } from '@/services/payment/payment-trace';
import type { ConnectedWallet } from '@/services/wallet/kit-wallet';
import { type SessionNetwork, scanChainId } from '@/services/wallet/wallet-networks';
import type { WalletId } from '@/services/wallet/wallet-spec';
import { login } from '@/state/chats';
import { enterIdentity } from './enter-identity';
import { usePasswordChallenge } from './use-password-challenge';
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

/** So long the phone takes to come back from the wallet, which is then asked for a signature. */
const RETURN_MS = 1500;

/** The registration wants another payment. */
const PAYMENT_REFUSALS = ['ERR_PAYMENT_NOT_CONFIRMED', 'ERR_PAYMENT_REPLAYED'];

interface Options {
  /** Stands for the connected wallet as long as nobody knows it. */
  walletId: WalletId;
  /** How the same wallet is asked for again after a failure. */
  wallet: string;
  /** Null when the user gave up. */
  connect: (signal: AbortSignal) => Promise<ConnectedWallet | null>;
}

/** Makes an identity that belongs to a wallet, from the connection to the first start. */
export function useRegisterWallet({ walletId, wallet: param, connect }: Options) {
  const signal = useScreenSignal();
  const [step, setStep] = useState<RegisterWalletStep>('connecting');
  const [wallet, setWallet] = useState<ConnectedWallet>();
  const [networks, setNetworks] = useState<SessionNetwork[]>([]);
  const [network, setNetwork] = useState<SessionNetwork>();
  const [isChecking, setChecking] = useState(false);
  const [existing, setExisting] = useState<FoundSession>();
  const [did, setDid] = useState<Did>('');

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
    isDue: step === 'pay',
    chain: scanChainId(network?.payNet ?? ''),
    payer: wallet?.address ?? '',
    onStep: setStep,
  });

  const { challenge, ask, promptProps } = usePasswordChallenge<ConnectedWallet>({
    retry: async (asked, password) => decide(await recover(asked, password)),
    alertTitle: '检查身份失败',
  });

  const signer = (asked: ConnectedWallet) => (bytes: Uint8Array) =>
    asked.sign(bytes, network && `eip155:${network.chainId}`);

  const recover = (asked: ConnectedWallet, password?: string) =>
    recoverWalletSession({
      address: asked.address,
      web3SignChallenge: signer(asked),
      ...(password && { password }),
    });

  const fetchHint = (asked: ConnectedWallet) =>
    fetchPasswordHint({
      kind: 'wallet',
      address: asked.address,
      web3SignChallenge: signer(asked),
    });

  function decide(outcome: RecoveryOutcome) {
    if (isAlreadyRegistered(outcome)) {
      setExisting(outcome);
      return setStep('exists');
    }
    if (outcome === 'revoked') console.log('[register-wallet] 原地址 DID 已注销 → 走全新创建');
    setStep('pay');
  }

  async function look(asked: ConnectedWallet): Promise<void> {
    const local = await liveLocalIdentity('wallet', asked.address);
    if (local) return decide(local);
    await wait(RETURN_MS, signal);
    if (!signal.aborted) decide(await recover(asked));
  }

  /** Whether the address has an identity already. */
  async function checkExisting(): Promise<void> {
    if (!wallet || isChecking) return;
    setChecking(true);
    await look(wallet).catch((error) => {
      if (error instanceof NeedPasswordError) return ask(wallet);
      console.warn('[register-wallet] 连接后检测身份失败(留在检测屏可重试):', messageOf(error));
      if (signal.aborted) return;
      showAlert(t('检查身份失败'), t('暂时无法确认该地址是否已注册，请重试。'));
    });
    setChecking(false);
  }

  async function createIdentity(): Promise<void> {
    if (!wallet || !fee.payment) return;
    const { flowId, ...payment } = fee.payment;
    setStep('creating');
    try {
      const created = await registerWalletWithProof({
        ...payment,
        diagnosticId: flowId,
        address: wallet.address,
        salt: generateSalt(),
        web3SignChallenge: signer(wallet),
      });
      await settle(created.did);
      paymentTrace(flowId, 'screen.done', { did: created.did, txHash: payment.txHash });
      setDid(created.did);
      setStep('done');
    } catch (error) {
      paymentTrace(flowId, 'screen.error', { phase: 'create-identity', ...paymentError(error) });
      if (signal.aborted) return;
      if (PAYMENT_REFUSALS.some((code) => hasCode(error, code))) {
        fee.discard();
        return setStep('notFound');
      }
      showAlert(t('创建身份失败'), walletFailure(error));
      router.replace({ pathname: '/register-fail', params: { from: 'wallet', wallet: param } });
    }
  }

  /** What a new identity needs beside its registration. Never fails. */
  async function settle(created: Did): Promise<void> {
    if (network) {
      await recordWalletCreationChain(created, network.payNet).catch(
        logFailure('[wallet-identity] registration metadata save failed', { did: created }),
      );
    }
    await keepSignedInSession(created);
  }

  const owner = { owner: wallet?.address, walletId: wallet?.walletId };

  return {
    ...{ step, wallet, networks, network, isChecking, did, fee },
    ...{ selectNetwork: setNetwork, checkExisting, createIdentity },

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
        showAlert(t('登录失败'), messageOf(error)),
      ),

    async start(): Promise<void> {
      await activateDeviceSession(did);
      login('wallet', did, owner.owner, owner.walletId, network?.payNet);
      goHome();
    },

    promptProps: {
      ...promptProps,
      onFetchHint: challenge ? () => fetchHint(challenge) : undefined,
    },
  };
}
