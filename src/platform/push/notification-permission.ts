import notifications, { AuthorizationStatus } from 'react-native-notify-kit';
import { logFailure } from '@/lib/errors';

export type NotificationPermission = 'granted' | 'denied' | 'undetermined';

export const HAS_NOTIFICATIONS: boolean = true;

export async function checkNotificationPermission(): Promise<NotificationPermission> {
  return toPermission((await notifications.getNotificationSettings()).authorizationStatus);
}

/** Returns the permission. If the user hasn't decided yet, the system asks them first. */
export async function ensureNotificationPermission(): Promise<NotificationPermission> {
  const permission = await checkNotificationPermission();
  if (permission !== 'undetermined') return permission;
  return toPermission((await notifications.requestPermission()).authorizationStatus);
}

/**
 * Asks like `ensureNotificationPermission`, for callers that don't need the result. Never rejects.
 */
export async function requestNotificationPermissionBestEffort(): Promise<void> {
  await ensureNotificationPermission().catch(logFailure('[push] 请求通知权限失败:'));
}

function toPermission(status: AuthorizationStatus): NotificationPermission {
  if (status === AuthorizationStatus.NOT_DETERMINED) return 'undetermined';
  return status === AuthorizationStatus.DENIED ? 'denied' : 'granted';
}
