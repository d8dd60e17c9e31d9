import { useEffect, useState } from 'react';
import { logFailure } from '@/lib/errors';
import { openAppSettings } from '@/platform/app-settings';
import { appState } from '@/platform/app-state';
import { getPermission, type Permission, requestPermission } from '@/platform/permissions';
import { withSystemUI } from '@/services/app-lock/system-ui';

/** Asks for the camera once by itself. The permission is undefined until it has been read. */
export function useCameraPermission() {
  const [permission, setPermission] = useState<Permission>();

  const ask = () =>
    withSystemUI(() => requestPermission('camera'))
      .then(setPermission)
      .catch(logFailure('[camera] 相机权限请求失败:'));

  useEffect(() => {
    const read = () => getPermission('camera');
    const fail = logFailure('[camera] 相机权限读取失败:');
    read()
      .then((known) => {
        setPermission(known);
        if (!known.granted && known.canAskAgain) void ask();
      })
      .catch(fail);
    // The user may come back from the system's settings.
    return appState.subscribe((state) => {
      if (state === 'active') read().then(setPermission).catch(fail);
    });
  }, []);

  return {
    permission,

    /** Where the system no longer asks, its settings are the only way. */
    openOrAsk(): void {
      if (permission?.canAskAgain) void ask();
      else openAppSettings().catch(logFailure('[camera] 打开系统设置失败:'));
    },
  };
}
