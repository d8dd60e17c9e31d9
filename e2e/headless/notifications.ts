import { pause } from '@/lib/wait';
import * as platform from '@/platform/push/notifications.node';

/** What somebody sees who looks at the phone. */
export async function notifications(): Promise<{ titles: string[]; badge: number }> {
  const shown = await platform.shownNotifications();
  return {
    titles: shown.map(({ title }) => title).sort(),
    badge: await platform.notificationBadge(),
  };
}

/** What the notifications say below their titles. */
export const notificationTexts = async (): Promise<string[]> =>
  (await platform.shownNotifications()).map(({ body }) => body);

/** Answers the call that the phone shows, of several the one with that title. */
export async function answerNotification(
  action: 'accept' | 'reject',
  from?: string,
): Promise<void> {
  const call = (await platform.shownNotifications()).find(
    ({ callButtons, title }) => callButtons && (!from || title === from),
  );
  await platform.pressNotification(call?.id ?? '', action);
}

/** Resolves when there is one for that message. */
export async function notified(ref: string): Promise<void> {
  while (!(await platform.shownNotifications()).some(({ id }) => id === ref)) await pause(2);
}
