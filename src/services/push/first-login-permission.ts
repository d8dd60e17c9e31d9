import { ensureNotificationPermission } from '@/platform/push/notification-permission';
import { kvGet, kvSet } from '@/state/persist';
import { createFirstLoginNotificationPermission } from './create-first-login-permission';

export const { wasNotifPermPrompted, maybePromptFirstLoginNotifPermission } =
  createFirstLoginNotificationPermission({ kvGet, kvSet, ensureNotificationPermission });
