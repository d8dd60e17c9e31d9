import { useEffect } from 'react';
import { t } from '@/i18n/i18n';
import { goHome, goWelcome } from '@/navigation/go-root';
import { showAlert } from '@/platform/alert';
import { appState } from '@/platform/app-state';
import { createMobileDeviceRemovalBindings } from '@/services/device-removal/mobile-device-removal-bindings';
import {
  installDeviceRemovalWatch,
  setAppForeground,
} from '@/services/identity/device-removal-watch';

export const deviceRemovalDeps = createMobileDeviceRemovalBindings({
  onRemoved(result) {
    if (result === 'welcome') goWelcome();
    else goHome();
    tell(t('设备已被移除'), t('此设备已从你的账户移除'));
  },

  onAccountRevoked() {
    goWelcome();
    tell(t('该账号已注销'));
  },
});

/** Signs out when this device was removed from its identity, or the identity itself is gone. */
export function useDeviceRemovalWatch(): void {
  useEffect(() => {
    const uninstall = installDeviceRemovalWatch(deviceRemovalDeps);
    const report = () => setAppForeground(appState.current === 'active');
    report();
    const unsubscribe = appState.subscribe(report);
    return () => {
      unsubscribe();
      setAppForeground(false);
      uninstall();
    };
  }, []);
}

const tell = (title: string, message?: string): void =>
  showAlert(title, message, [{ label: t('确定') }]);
