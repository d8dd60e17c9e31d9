import { useRef, useState } from 'react';
import { NeedPasswordError } from '@/services/identity';
import { showFailure } from './show-failure';

interface Options<Challenge> {
  /** Tries again with the password. Fails with `NeedPasswordError` when it is wrong. */
  retry: (challenge: Challenge, password: string) => Promise<unknown>;
  onCancel?: () => void;
  /** Of the alert for any other failure. */
  alertTitle?: string;
}

/**
 * What the two-step password prompt of a screen needs. A challenge is a sign-in whose backup has
 * such a password; while there is one, the prompt is open.
 */
export function usePasswordChallenge<Challenge>({
  retry,
  onCancel,
  alertTitle = '登录失败',
}: Options<Challenge>) {
  const [challenge, setChallenge] = useState<Challenge | null>(null);
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState(false);
  /** The try that the prompt waits for. */
  const current = useRef<AbortController>(null);

  async function onSubmit(password: string): Promise<void> {
    if (!challenge) return;
    current.current = new AbortController();
    const { signal } = current.current;
    setBusy(true);
    setError(false);
    try {
      await retry(challenge, password);
      // Who has turned away may be at another prompt by now.
      if (!signal.aborted) setChallenge(null);
    } catch (failure) {
      if (signal.aborted) return;
      if (failure instanceof NeedPasswordError) setError(true);
      else showFailure(alertTitle, failure);
    }
    if (!signal.aborted) setBusy(false);
  }

  return {
    challenge,
    ask: setChallenge,
    promptProps: {
      visible: challenge !== null,
      busy,
      error,
      onSubmit,
      onCancel() {
        current.current?.abort();
        setBusy(false);
        setChallenge(null);
        setError(false);
        onCancel?.();
      },
    },
  };
}
