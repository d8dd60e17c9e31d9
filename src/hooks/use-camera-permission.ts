import { useEffect, useEffectEvent, useState } from 'react';
import { logFailure } from '@/lib/errors';
import { goToSettings } from '@/navigation/go-to-settings';
import { HAS_APP_SETTINGS } from '@/platform/app-settings';
import { appState } from '@/platform/app-state';
import { getPermission, type Permission, requestPermission } from '@/platform/permissions';
import { withSystemUI } from '@/services/app-lock/system-ui';

/**
 * Reads whether the app may use the camera. If the user hasn't decided yet, the system's question
 * shows as soon as the screen opens. The permission is `undefined` until it has been read.
 */
export function useCameraPermission() {
  const [permission, setPermission] = useState<Permission>();

  async function keep(answer: Promise<Permission>): Promise<Permission | undefined> {
    const known = await answer.catch(logFailure('[camera] 相机权限读取失败:'));
    if (known) setPermission(known);
    return known || undefined;
  }
  const read = () => keep(getPermission('camera'));
  const ask = () => keep(withSystemUI(() => requestPermission('camera')));

  const begin = useEffectEvent(async () => {
    const known = await read();
    if (known && !known.granted && known.canAskAgain) void ask();
  });
  const readAgain = useEffectEvent(read);
  useEffect(() => {
    void begin();
    // The user may have changed the permission in the system's settings.
    return appState.subscribe((state) => {
      if (state === 'active') void readAgain();
    });
  }, []);

  return {
    permission,

    /** Asks for the permission. If the system no longer shows its question, opens the settings. */
    async openOrAsk(): Promise<void> {
      if (permission?.canAskAgain) {
        const answer = await ask();
        // A browser may have refused without asking. `goToSettings` explains there how to allow the
        // camera.
        if (answer?.granted || HAS_APP_SETTINGS) return;
      }
      await goToSettings().catch(logFailure('[camera] 打开系统设置失败:'));
      await read();
    },
  };
}
