import { useEffect, useState } from 'react';
import { t } from '@/i18n/i18n';
import { logFailure } from '@/lib/errors';
import { goToSettings } from '@/navigation/go-to-settings';
import { showAlert } from '@/platform/alert';
import { HAS_APP_SETTINGS } from '@/platform/app-settings';
import { appState } from '@/platform/app-state';
import {
  checkNotificationPermission,
  ensureNotificationPermission,
  HAS_NOTIFICATIONS,
  type NotificationPermission,
} from '@/platform/push/notification-permission';
import { withSystemUI } from '@/services/app-lock/system-ui';

/**
 * Tells whether the system lets the app show notifications, and lets the user change that.
 * `permission` is undefined until the system has answered, or if it can't tell.
 */
export function useNotificationPermission() {
  const [permission, setPermission] = useState<NotificationPermission>();

  useEffect(() => {
    const read = () => void checkNotificationPermission().then(setPermission, tellUnknown);
    read();
    // Asks the system again when the app comes to the front, because the user may have changed the
    // permission in the system's settings.
    return appState.subscribe((state) => {
      if (state === 'active') read();
    });
  }, []);

  /**
   * Browsers have no settings page that the app could open. They ask the user once, and after a
   * refusal never again.
   */
  async function askBrowser(): Promise<void> {
    if (!HAS_NOTIFICATIONS) return showAlert(t('此浏览器不支持通知'));
    const answer = await withSystemUI(ensureNotificationPermission);
    setPermission(answer);
    if (answer !== 'denied') return;
    await goToSettings();
    setPermission(await checkNotificationPermission());
  }

  return {
    permission,
    change: () =>
      void (HAS_APP_SETTINGS ? goToSettings() : askBrowser()).catch(
        logFailure('[notifications] Settings not opened:'),
      ),
  };
}

const tellUnknown = logFailure(
  '[notifications] Permission query unavailable; keeping existing fallback',
);
