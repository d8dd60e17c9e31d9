import { useState } from 'react';
import { serverTimeNow } from '@/core/server-clock';
import { logFailure } from '@/lib/errors';
import { unlockWithPin } from '@/services/app-lock/app-lock';
import { usePinEntry } from './use-pin-entry';

export const REFUSAL_TEXTS = {
  wrong: '密码错误',
  cooldown: '尝试次数过多，请稍后再试',
  /**
   * Shown if the check failed, for example because there was no space to store the number of wrong
   * PINs.
   */
  failed: '请重试',
};

/** Collects a PIN and checks it. Failed attempts on all screens count together. */
export function usePinCheck(onPass?: () => void) {
  const [refusal, setRefusal] = useState<keyof typeof REFUSAL_TEXTS>();
  const [isChecking, setChecking] = useState(false);
  const { filled, addDigit, removeDigit, clear } = usePinEntry(check);

  async function check(pin: string): Promise<void> {
    setChecking(true);
    const answer = await unlockWithPin(pin, serverTimeNow()).catch(
      logFailure('[app-lock] PIN check failed:'),
    );
    setChecking(false);
    clear();
    if (answer === 'ok') onPass?.();
    else setRefusal(answer ?? 'failed');
  }

  return {
    filled,
    refusal,
    isChecking,
    addDigit(digit: string): void {
      setRefusal(undefined);
      addDigit(digit);
    },
    removeDigit,
    forgetRefusal: () => setRefusal(undefined),
  };
}
