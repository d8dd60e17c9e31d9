import { useEffect, useRef, useState } from 'react';
import { showFailure } from '@/components/account/show-failure';
import { usePasswordChallenge } from '@/components/account/use-password-challenge';
import { ReauthCancelled, type ReauthCredential, useReauth } from '@/components/account/use-reauth';
import { fetchPasswordHint, NeedPasswordError } from '@/services/identity';
import type { AuthState } from '@/state/identity-context';

interface Options {
  /**
   * Does what only the identity's owner may do, such as removing a device. Must fail with
   * `NeedPasswordError` if the two-step password is missing or wrong. The signal is aborted when
   * the user leaves or cancels.
   */
  act: (credential: ReauthCredential, password: string, signal: AbortSignal) => Promise<void>;
  /** Title of the alert for any failure other than a wrong password. */
  failureTitle: string;
  /**
   * Whether the password prompt stays open if the action failed for another reason than a wrong
   * password, so that the user can try again.
   */
  staysForRetry?: boolean;
  /**
   * Whether the action can't be undone. While it runs, the user can't close the password prompt.
   */
  isFinal?: boolean;
}

/**
 * Runs an action that only the owner of an identity may do. The owner signs in again first, and
 * types the two-step password if there is one. Needs a `WalletKitBoundary` around it.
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
    /**
     * True from the moment when the owner begins to sign in again for the action. It stays true
     * after a success, because the user then leaves the screen.
     */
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
