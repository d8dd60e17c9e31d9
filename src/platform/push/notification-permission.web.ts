import type * as Phones from './notification-permission';

export const checkNotificationPermission: typeof Phones.checkNotificationPermission = async () =>
  'denied';

export const ensureNotificationPermission: typeof Phones.ensureNotificationPermission = async () =>
  'denied';

export const requestNotificationPermissionBestEffort: typeof Phones.requestNotificationPermissionBestEffort =
  async () => {};
