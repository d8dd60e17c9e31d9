import { createNodeTexts } from '@/platform/storage/node-texts';
import type * as Phones from './notifications';

/** The visible notifications. As on a phone, they are still there after the app has ended. */
const texts = createNodeTexts('notifications');
const BADGE = 'badge';
const keyOf = (id: string): string => `shown ${id}`;

let press: Parameters<typeof Phones.onNotificationPress>[0] | undefined;
let waiting: Phones.NotificationPress | null = null;

export const showNotification: typeof Phones.showNotification = async (notification) =>
  texts.setItem(keyOf(notification.id), JSON.stringify(notification));

export const dismissNotification: typeof Phones.dismissNotification = async (id) =>
  texts.removeItem(keyOf(id));

export const setNotificationBadge: typeof Phones.setNotificationBadge = async (count) =>
  texts.setItem(BADGE, String(count));

export const onNotificationPress: typeof Phones.onNotificationPress = (listener) => {
  press = listener;
};

export const takeLaunchPress: typeof Phones.takeLaunchPress = async () => {
  const launch = waiting;
  waiting = null;
  return launch;
};

/** The notifications that a user would see on the phone. */
export async function shownNotifications(): Promise<Phones.LocalNotification[]> {
  const keys = (await texts.keys()).filter((key) => key !== BADGE);
  const shown = await Promise.all(keys.map((key) => texts.getItem(key)));
  return shown.flatMap((text) => (text ? [JSON.parse(text)] : []));
}

export const notificationBadge = async (): Promise<number> => Number(await texts.getItem(BADGE));

/**
 * Simulates a user who presses a notification. Without `action` the press is beside the buttons.
 */
export async function pressNotification(id: string, action?: string): Promise<void> {
  const shown = (await shownNotifications()).find((notification) => notification.id === id);
  if (!shown) throw new Error(`There is no notification ${id}`);
  const { callButtons, data } = shown;
  if (action && !callButtons?.some((button) => button.action === action)) {
    throw new Error(`The notification has no button ${action}`);
  }
  if (press) await press({ id, action, data });
  else waiting = { id, action, data };
  if (!callButtons) await dismissNotification(id);
}
