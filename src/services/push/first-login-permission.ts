import { ensureNotificationPermission } from '@/platform/push/notification-permission';
import { kvGet, kvSet } from '@/state/persist';
import { createFirstLoginNotificationPermission } from './create-first-login-permission';

export const { wasNotifPermPrompted, maybePromptFirstLoginNotifPermission } =
  createFirstLoginNotificationPermission({
    // `persist` belongs to a load cycle, so its functions may be looked up only when they are called.
    kvGet: (key) => kvGet(key),
    kvSet: (key, value) => kvSet(key, value),
    ensureNotificationPermission,
  });
