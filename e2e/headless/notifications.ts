import { pause } from '@/lib/wait';
import * as platform from '@/platform/push/notifications.node';

/** What anybody can see on the phone: the titles of notifications, and the app's badge. */
export async function notifications(): Promise<{ titles: string[]; badge: number }> {
  const shown = await platform.shownNotifications();
  return {
    titles: shown.map(({ title }) => title).sort(),
    badge: await platform.notificationBadge(),
  };
}

/** The texts of the notifications, below their titles. */
export const notificationTexts = async (): Promise<string[]> =>
  (await platform.shownNotifications()).map(({ body }) => body);

/**
 * Accepts or rejects the call in a notification. If there are several, `from` is the title of one.
 */
export async function answerNotification(
  action: 'accept' | 'reject',
  from?: string,
): Promise<void> {
  const call = (await platform.shownNotifications()).find(
    ({ callButtons, title }) => callButtons && (!from || title === from),
  );
  await platform.pressNotification(call?.id ?? '', action);
}

/** Resolves when the phone shows a notification for this message. */
export async function notified(ref: string): Promise<void> {
  while (!(await platform.shownNotifications()).some(({ id }) => id === ref)) await pause(2);
}
