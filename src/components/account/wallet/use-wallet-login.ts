import { useEffect, useEffectEvent, useState } from 'react';
import { showFailure } from '@/components/account/show-failure';
import { usePasswordChallenge } from '@/components/account/use-password-challenge';
import { useScreenSignal } from '@/hooks/use-screen-signal';
import { goBack } from '@/navigation/go-back';
import { refusalOf } from '@/services/auth/oidc-token';
import { fetchPasswordHint, NeedPasswordError, recoverWalletSession } from '@/services/identity';
import type { ConnectedWallet } from '@/services/wallet/kit-wallet';
import { finishWalletLogin } from './finish-wallet-login';
import { walletFailure } from './wallet-failure';

interface Options {
  /**
   * The `wallet` parameter of the page `/register-wallet`, where the user can create an identity if
   * this wallet has none yet.
   */
  wallet: string;
  /**
   * Asks the user to connect a wallet. Resolves to null if they closed the list of wallets, or
   * already know why it failed. The signal is aborted when the user leaves the screen.
   */
  connect: (signal: AbortSignal) => Promise<ConnectedWallet | null>;
  /** Closes the connection to the wallet. Called if the sign-in fails or the user cancels it. */
  disconnect: () => Promise<void>;
}

/**
 * Connects a wallet as soon as the screen is shown, and recovers the identity that belongs to it.
 */
export function useWalletLogin({ wallet: param, connect, disconnect }: Options) {
  const signal = useScreenSignal();
  const [isLoggingIn, setLoggingIn] = useState(false);
  const { challenge, ask, promptProps } = usePasswordChallenge<ConnectedWallet>({
    retry: async (wallet, password) =>
      finishWalletLogin(await recover(wallet, password), wallet, param),
    onCancel: () => void giveUp(),
  });

  async function giveUp(message?: string): Promise<void> {
    await disconnect().catch(() => {});
    if (message) showFailure('登录失败', message);
    goBack();
  }

  async function login(): Promise<void> {
    const wallet = await connect(signal);
    if (!wallet) return signal.aborted ? undefined : giveUp();
    setLoggingIn(true);
    try {
      await finishWalletLogin(await recover(wallet), wallet, param);
    } catch (error) {
      if (!(error instanceof NeedPasswordError)) throw error;
      ask(wallet);
    }
  }

  const start = useEffectEvent(login);
  const fail = useEffectEvent(giveUp);
  useEffect(() => {
    start().catch((error) => {
      console.warn(`[login-wallet] 登录失败 ${refusalOf(error)}`);
      if (!signal.aborted) fail(walletFailure(error));
    });
  }, [signal]);

  return {
    isLoggingIn,
    isAsking: challenge !== null,
    promptProps: {
      ...promptProps,
      onFetchHint: challenge ? () => fetchHint(challenge) : undefined,
    },
  };
}

const recover = ({ address, sign }: ConnectedWallet, password?: string) =>
  recoverWalletSession({ address, web3SignChallenge: sign, ...(password && { password }) });

const fetchHint = ({ address, sign }: ConnectedWallet) =>
  fetchPasswordHint({ kind: 'wallet', address, web3SignChallenge: sign });
