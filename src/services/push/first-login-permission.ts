import { ensureNotificationPermission } from '@/platform/push/notification-permission';
import { kvGet, kvSet } from '@/state/persist';
import { createFirstLoginNotificationPermission } from './create-first-login-permission';

export const { wasNotifPermPrompted, maybePromptFirstLoginNotifPermission } =
  createFirstLoginNotificationPermission({
    // `persist` is part of an import cycle, so its functions may only be accessed when they are
    // called.
    kvGet: (key) => kvGet(key),
    kvSet: (key, value) => kvSet(key, value),
    ensureNotificationPermission,
  });
