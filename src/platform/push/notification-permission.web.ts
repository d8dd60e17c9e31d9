import type * as Phones from './notification-permission';

const ANSWERS = { granted: 'granted', denied: 'denied', default: 'undetermined' } as const;

/** Browsers on iPhones have no notifications for pages in tabs. */
export const HAS_NOTIFICATIONS: typeof Phones.HAS_NOTIFICATIONS = 'Notification' in window;

/** Also "denied" if the browser has no notifications. */
export const checkNotificationPermission: typeof Phones.checkNotificationPermission = async () =>
  HAS_NOTIFICATIONS ? ANSWERS[Notification.permission] : 'denied';

/**
 * Firefox and Safari refuse the question unless the user has just clicked. So the browser asks after
 * the next click, if there was none. Resolves when the user has answered.
 */
export const ensureNotificationPermission: typeof Phones.ensureNotificationPermission =
  async () => {
    const permission = await checkNotificationPermission();
    if (permission !== 'undetermined') return permission;
    if (!navigator.userActivation?.isActive) await nextClick();
    return ANSWERS[await Notification.requestPermission()];
  };

const nextClick = () =>
  new Promise((resolve) => addEventListener('click', resolve, { capture: true, once: true }));

/**
 * Does nothing here. Users mostly refuse an unexpected question, and then browsers never ask again.
 */
export const requestNotificationPermissionBestEffort: typeof Phones.requestNotificationPermissionBestEffort =
  async () => {};
