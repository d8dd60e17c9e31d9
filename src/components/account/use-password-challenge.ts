import { useRef, useState } from 'react';
import { NeedPasswordError } from '@/services/identity';
import { showFailure } from './show-failure';

interface Options<Challenge> {
  /**
   * Repeats what needs the password, such as a sign-in. Must fail with `NeedPasswordError` if the
   * password is wrong.
   */
  retry: (challenge: Challenge, password: string) => Promise<unknown>;
  onCancel?: () => void;
  /** Title of the alert for any failure other than a wrong password. */
  alertTitle?: string;
}

/**
 * The state of a screen's prompt for the two-step password. A challenge is a sign-in that needs
 * such a password. The prompt is open while there is a challenge.
 */
export function usePasswordChallenge<Challenge>({
  retry,
  onCancel,
  alertTitle = '登录失败',
}: Options<Challenge>) {
  const [challenge, setChallenge] = useState<Challenge | null>(null);
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState(false);
  /**
   * Aborted when the user closes the prompt. A running `retry` goes on, but the prompt ignores how
   * it ends.
   */
  const current = useRef<AbortController>(null);

  async function onSubmit(password: string): Promise<void> {
    if (!challenge) return;
    current.current = new AbortController();
    const { signal } = current.current;
    setBusy(true);
    setError(false);
    try {
      await retry(challenge, password);
      // If the user has closed this prompt, another one may be open by now, and must stay.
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
