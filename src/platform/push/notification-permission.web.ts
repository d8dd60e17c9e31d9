import type * as Phones from './notification-permission';

const ANSWERS = { granted: 'granted', denied: 'denied', default: 'undetermined' } as const;

/** Browsers of iPhones have none in their tabs. */
export const HAS_NOTIFICATIONS: typeof Phones.HAS_NOTIFICATIONS = 'Notification' in window;

/** "denied" also where the browser has no notifications. */
export const checkNotificationPermission: typeof Phones.checkNotificationPermission = async () =>
  HAS_NOTIFICATIONS ? ANSWERS[Notification.permission] : 'denied';

/** Some browsers ask only right after a press. Waits until the user has answered. */
export const ensureNotificationPermission: typeof Phones.ensureNotificationPermission =
  async () => {
    const permission = await checkNotificationPermission();
    if (permission !== 'undetermined') return permission;
    return ANSWERS[await Notification.requestPermission()];
  };

/** Asks nobody: a question out of nowhere is mostly refused, and then for good. */
export const requestNotificationPermissionBestEffort: typeof Phones.requestNotificationPermissionBestEffort =
  async () => {};
