import { useEffect } from 'react';
import { t } from '@/i18n/i18n';
import type { Did } from '@/lib/did';
import { goHome, goWelcome } from '@/navigation/go-root';
import { showAlert } from '@/platform/alert';
import { appState } from '@/platform/app-state';
import { createMobileDeviceRemovalBindings } from '@/services/device-removal/mobile-device-removal-bindings';
import {
  installDeviceRemovalWatch,
  setAppForeground,
} from '@/services/identity/device-removal-watch';
import { revokeIdentityAndSwitch } from '@/state/chats';

export const deviceRemovalDeps = createMobileDeviceRemovalBindings({
  onRemoved(result) {
    leave(result);
    tell(t('设备已被移除'), t('此设备已从你的账户移除'));
  },

  onAccountRevoked(result, did) {
    leave(result);
    offerRemoval(did);
  },

  onIdentityLost: () =>
    tell(t('服务器不认识你的身份'), t('别人现在无法给你发消息。你的聊天记录仍在此设备上。')),
});

/** Signs out if this device was removed from its identity, or if the identity was deleted. */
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

const leave = (result: string): void => (result === 'welcome' ? goWelcome() : goHome());

/**
 * Asks before the identity's data is removed, because only a server has said that the identity was
 * deleted, and it could be wrong.
 */
function offerRemoval(did: Did): void {
  const remove = () =>
    showAlert(t('移除身份'), t('将清除本设备中该身份的数据。'), [
      { label: t('取消'), onPress: () => offerRemoval(did) },
      { label: t('移除'), onPress: () => void revokeIdentityAndSwitch(did) },
    ]);
  showAlert(
    t('该账号已注销'),
    t('它的聊天记录和文件仍在此设备上。如果不是你注销的，请保留它们，然后重新登录。'),
    [{ label: t('保留') }, { label: t('移除'), onPress: remove }],
  );
}

const tell = (title: string, message?: string): void =>
  showAlert(title, message, [{ label: t('确定') }]);
