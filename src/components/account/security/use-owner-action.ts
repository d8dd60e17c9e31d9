import { useEffect, useRef, useState } from 'react';
import { showFailure } from '@/components/account/show-failure';
import { usePasswordChallenge } from '@/components/account/use-password-challenge';
import { ReauthCancelled, type ReauthCredential, useReauth } from '@/components/account/use-reauth';
import { fetchPasswordHint, NeedPasswordError } from '@/services/identity';
import type { AuthState } from '@/state/identity-context';

interface Options {
  /**
   * Fails with `NeedPasswordError` when the identity's two-step password is missing or wrong. Once
   * the signal is aborted the user has turned away.
   */
  act: (credential: ReauthCredential, password: string, signal: AbortSignal) => Promise<void>;
  /** Title of the alert for any other failure. */
  failureTitle: string;
  /** After such a failure the password prompt stays, as another try may go better. */
  staysForRetry?: boolean;
  /** Can't be undone. So nobody turns back from the password prompt while it runs. */
  isFinal?: boolean;
}

/**
 * For what only the owner of an identity may do: they sign in anew, and type the two-step password
 * if there is one. Works inside `WalletKitBoundary`.
 */
export function useOwnerAction({
  act,
  failureTitle,
  staysForRetry = false,
  isFinal = false,
}: Options) {
  const { acquire } = useReauth();
  const [isRunning, setRunning] = useState(false);
  const attempt = useRef<AbortController>(null);
  useEffect(() => () => attempt.current?.abort(), []);

  function cancel(): void {
    attempt.current?.abort();
    attempt.current = null;
    setRunning(false);
  }

  function fail(error: unknown, { aborted }: AbortSignal): void {
    if (aborted) return;
    cancel();
    if (!(error instanceof ReauthCancelled)) showFailure(failureTitle, error);
  }

  const { challenge, ask, promptProps } = usePasswordChallenge<ReauthCredential>({
    async retry(credential, password) {
      if (!attempt.current) return;
      const { signal } = attempt.current;
      await act(credential, password, signal).catch((error) => {
        const keepsPrompt = staysForRetry || error instanceof NeedPasswordError;
        if (keepsPrompt && !signal.aborted) throw error;
        fail(error, signal);
      });
    },
    onCancel: cancel,
    alertTitle: failureTitle,
  });

  return {
    /** From the sign-in on. Stays so after a success, which leads away from the screen. */
    isRunning,
    cancel,

    async start(identity: AuthState): Promise<void> {
      if (attempt.current) return;
      attempt.current = new AbortController();
      const { signal } = attempt.current;
      setRunning(true);
      try {
        const credential = await acquire(identity);
        if (signal.aborted) return;
        await act(credential, '', signal).catch((error) => {
          if (!(error instanceof NeedPasswordError)) throw error;
          if (!signal.aborted) ask(credential);
        });
      } catch (error) {
        fail(error, signal);
      }
    },

    promptProps: {
      ...promptProps,
      onCancel() {
        if (!isFinal || !promptProps.busy) promptProps.onCancel();
      },
      onFetchHint: challenge ? () => fetchPasswordHint(challenge) : undefined,
    },
  };
}
