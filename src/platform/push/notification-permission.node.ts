import type * as Phones from './notification-permission';

export const HAS_NOTIFICATIONS: typeof Phones.HAS_NOTIFICATIONS = true;

export const checkNotificationPermission: typeof Phones.checkNotificationPermission = async () =>
  'granted';

export const ensureNotificationPermission: typeof Phones.ensureNotificationPermission = async () =>
  'granted';

export const requestNotificationPermissionBestEffort: typeof Phones.requestNotificationPermissionBestEffort =
  async () => {};
