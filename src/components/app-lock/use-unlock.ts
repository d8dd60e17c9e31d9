import { useEffect, useEffectEvent, useState } from 'react';
import { useDeadlineClock } from '@/hooks/use-deadline-clock';
import { useT } from '@/i18n/i18n';
import { logFailure } from '@/lib/errors';
import { appState } from '@/platform/app-state';
import { lockCooldownLeft, unlockWithBiometric, useAppLock } from '@/services/app-lock/app-lock';
import { REFUSAL_TEXTS, usePinCheck } from './use-pin-check';

/** Unlocks the app with the PIN, or with face or fingerprint if the user has turned that on. */
export function useUnlock() {
  const t = useT();
  const { biometric, cooldownUntil } = useAppLock();
  const { refusal, isChecking, forgetRefusal, ...entry } = usePinCheck();
  const [isPrompting, setPrompting] = useState(false);
  const isCooling = lockCooldownLeft(useDeadlineClock([cooldownUntil])) > 0;
  const isBusy = isChecking || isPrompting;

  /**
   * Asks for a face or fingerprint. A failure needs no message here, because the system's prompt
   * shows its own.
   */
  async function askBiometric(): Promise<void> {
    if (!biometric || isBusy) return;
    setPrompting(true);
    const answer = await unlockWithBiometric(t('验证身份以解锁'), t('取消')).catch(
      logFailure('[app-lock] Biometric unlock failed:'),
    );
    setPrompting(false);
    if (answer !== 'ok') forgetRefusal();
  }

  // When the app goes to the background, the system's prompt for face or fingerprint counts as
  // closed. If Android hadn't shown it yet, it would never answer.
  useEffect(() => appState.subscribe((state) => state === 'background' && setPrompting(false)), []);

  const askAtFirst = useEffectEvent(askBiometric);
  useEffect(() => whenInFront(() => void askAtFirst()), []);

  return {
    ...entry,
    hint: isCooling ? REFUSAL_TEXTS.cooldown : refusal ? REFUSAL_TEXTS[refusal] : '输入密码解锁',
    refusal,
    isKeypadDisabled: isBusy || isCooling,
    askBiometric: biometric ? askBiometric : undefined,
  };
}

/**
 * Waits until the app is in the foreground. A push message can start the app long before the user
 * opens it.
 */
function whenInFront(act: () => void): (() => void) | undefined {
  if (appState.current === 'active') {
    act();
    return;
  }
  const stop = appState.subscribe((state) => {
    if (state !== 'active') return;
    stop();
    act();
  });
  return stop;
}
