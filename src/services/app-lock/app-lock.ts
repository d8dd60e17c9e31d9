import { useSyncExternalStore } from 'react';
import { serverTimeNow } from '@/core/server-clock';
import { appInfo } from '@/platform/app-info';
import { isOfThisInstallation, vitalSecrets } from '@/state/persist';
import * as vault from './biometric-vault';
import { createAppLock } from './create-app-lock';

export {
  biometricAvailability as appLockBiometricAvailability,
  supportedBioKinds as appLockBiometricKinds,
} from './biometric-vault';

const appLock = createAppLock({
  ...vault,
  // If users forget the PIN, they can only reinstall the app. iPhones keep the lock's settings even
  // then, so settings from an earlier installation are ignored.
  async secureGet(key) {
    const isLeftover = appInfo.platform === 'ios' && !(await isOfThisInstallation(key));
    return isLeftover ? null : vitalSecrets.get(key);
  },
  secureSet: vitalSecrets.set,
  serverTimeNow,
});

export const {
  hydrateAppLock,
  appLockReady,
  appLockLocked,
  appLockConfig,
  lockCooldownLeft,
  setAppLockPin,
  disableAppLock,
  setAppLockTiming,
  setAppLockBiometric,
  unlockWithPin,
  unlockWithBiometric,
  beginSystemUI,
  finishSystemUI,
  endSystemUI,
  noteAppInactive,
  noteAppBackground,
  noteAppForeground,
} = appLock;

export const useAppLock = () => useSyncExternalStore(appLock.subscribe, appLockConfig);
export const useAppLocked = () => useSyncExternalStore(appLock.subscribe, appLockLocked);
export const useAppLockReady = () => useSyncExternalStore(appLock.subscribe, appLockReady);
