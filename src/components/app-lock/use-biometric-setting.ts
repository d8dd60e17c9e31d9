import { useEffect, useRef, useState } from 'react';
import { FAILURE, type ShowToast } from '@/hooks/use-toast';
import { useT } from '@/i18n/i18n';
import { logFailure } from '@/lib/errors';
import { appState } from '@/platform/app-state';
import {
  appLockBiometricAvailability,
  setAppLockBiometric,
  useAppLock,
} from '@/services/app-lock/app-lock';

const REFUSAL_TEXTS = {
  unsupported: '暂不可用',
  cancelled: '已取消',
  failed: '未能开启，请重试',
};

/**
 * The setting that lets the user unlock with face or fingerprint, and whether this phone supports
 * it.
 */
export function useBiometricSetting(showToast: ShowToast) {
  const t = useT();
  const { enabled, biometric } = useAppLock();
  const isAvailable = useAvailability();
  const isBusy = useRef(false);
  const [isChanging, setChanging] = useState(false);

  async function change(isOn: boolean): Promise<void> {
    // Ignores a second press, which may come before the switch is drawn as disabled.
    if (isBusy.current) return;
    isBusy.current = true;
    setChanging(true);
    const result = await setAppLockBiometric(isOn, t('验证身份以开启快捷解锁'), t('取消')).catch(
      logFailure('[app-lock] Biometric setting failed:'),
    );
    isBusy.current = false;
    setChanging(false);
    if (result !== 'ok') showToast(REFUSAL_TEXTS[result ?? 'failed'], FAILURE);
  }

  return {
    isAvailable,
    /** A setting that is on can always be turned off, even if the phone no longer supports it. */
    canChange: enabled && (biometric || isAvailable) && !isChanging,
    change,
  };
}

/**
 * Whether the phone can check a face or fingerprint now. Read again whenever the user returns to
 * the app, because they may have changed the phone's settings.
 */
function useAvailability(): boolean {
  const [isAvailable, setAvailable] = useState(false);

  useEffect(() => {
    let latest = 0;
    async function ask(): Promise<void> {
      const request = ++latest;
      const availability = await appLockBiometricAvailability();
      if (request !== latest) return;
      console.info('[app-lock] Biometric availability', { availability });
      setAvailable(availability === 'available');
    }
    void ask();
    const unsubscribe = appState.subscribe((state) => {
      if (state === 'active') void ask();
    });
    return () => {
      latest = 0;
      unsubscribe();
    };
  }, []);

  return isAvailable;
}
