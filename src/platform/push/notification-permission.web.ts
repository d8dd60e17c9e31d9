import type * as Phones from './notification-permission';

const ANSWERS = { granted: 'granted', denied: 'denied', default: 'undetermined' } as const;

/** "denied" also where the browser has no notifications. */
export const checkNotificationPermission: typeof Phones.checkNotificationPermission = async () =>
  'Notification' in window ? ANSWERS[Notification.permission] : 'denied';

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
