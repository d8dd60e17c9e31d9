import { useState } from 'react';
import { showFailure } from '@/components/account/show-failure';
import { confirmNewIdentity } from '@/components/account/sign-in/confirm-new-identity';
import { usePasswordChallenge } from '@/components/account/use-password-challenge';
import { messageOf } from '@/lib/errors';
import { wait } from '@/lib/wait';
import { type FoundSession, isAlreadyRegistered } from '@/services/auth/already-registered';
import { liveLocalIdentity } from '@/services/auth/local-identity';
import { fetchPasswordHint, NeedPasswordError, recoverWalletSession } from '@/services/identity';
import type { RecoveryOutcome } from '@/services/identity/backup/recovery';
import type { Wallet } from '@/services/identity/credential';

/** The pause between the user's press on the button and the request for a signature. */
const RETURN_MS = 1500;

interface Options {
  wallet: Wallet | undefined;
  signal: AbortSignal;
  /**
   * Called with the identity that belongs to the wallet's address, or with null if the user can
   * create a new one.
   */
  onResult: (found: FoundSession | null) => Promise<void>;
}

/** Finds out whether a wallet's address already has an identity. */
export function useExistingIdentity({ wallet, signal, onResult }: Options) {
  const [isChecking, setChecking] = useState(false);
  const { challenge, ask, promptProps } = usePasswordChallenge<Wallet>({
    retry: async (asked, password) => decide(await recoverWalletSession({ ...asked, password })),
    alertTitle: '检查身份失败',
  });

  async function decide(outcome: RecoveryOutcome): Promise<void> {
    if (isAlreadyRegistered(outcome)) return onResult(outcome);
    if (!outcome || (await confirmNewIdentity(outcome))) await onResult(null);
  }

  async function look(asked: Wallet): Promise<void> {
    const local = await liveLocalIdentity('wallet', asked.address);
    if (local) return onResult(local);
    await wait(RETURN_MS, signal);
    if (!signal.aborted) await decide(await recoverWalletSession(asked));
  }

  async function checkExisting(): Promise<void> {
    if (!wallet || isChecking) return;
    setChecking(true);
    await look(wallet).catch((error) => {
      if (error instanceof NeedPasswordError) return ask(wallet);
      console.warn('[register-wallet] 连接后检测身份失败(留在检测屏可重试):', messageOf(error));
      if (signal.aborted) return;
      showFailure('检查身份失败', '暂时无法确认该地址是否已注册，请重试。');
    });
    setChecking(false);
  }

  const onFetchHint = challenge
    ? () => fetchPasswordHint({ kind: 'wallet', ...challenge })
    : undefined;
  return { isChecking, checkExisting, promptProps: { ...promptProps, onFetchHint } };
}
