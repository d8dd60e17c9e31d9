import { logFailure } from '@/lib/errors';
import { nowMonotonic } from '@/lib/monotonic-clock';
import { createQueue } from '@/lib/queue';
import type * as Phones from './notifications';

/** Browsers of phones let only a worker show them. */
const WORKER = '/notifications.js';

/** Many can come at once, as after a sleep: of those under one name the first is heard. */
const QUIET_MS = 10_000;

const shown = new Map<string, Notification>();
const heardAt = new Map<string, number>();

/** Chromium forgets a notification that is being shown while somebody asks for all of them. */
const withWorker = createQueue();

// The worker's outlast their page, which phones close often. Then nobody else takes them away.
withWorker(() => closeByWorker()).catch(logFailure('[push] 撤回通知失败:'));

/** Shows them while the page is open, and without buttons. */
export const showNotification: typeof Phones.showNotification = async (notification) => {
  const { id, title, body, channel, callButtons, hasToRing } = notification;
  if (!('Notification' in window) || Notification.permission !== 'granted') return;
  // The page can't ring before somebody has touched it.
  const isHeard = channel.sound || (hasToRing && navigator.userActivation?.hasBeenActive === false);
  const renotify = nowMonotonic() - (heardAt.get(id) ?? Number.NEGATIVE_INFINITY) > QUIET_MS;
  if (renotify) heardAt.set(id, nowMonotonic());
  const options = {
    ...{ body, tag: id, silent: !isHeard, renotify },
    requireInteraction: callButtons !== undefined,
  };
  const own = constructed(title, options);
  if (!own) return withWorker(() => showByWorker(title, options));
  shown.set(id, own);
  own.onclick = () => {
    window.focus();
    own.close();
  };
  own.onclose = () => {
    // One with the same name closes its forerunner.
    if (shown.get(id) === own) shown.delete(id);
  };
};

function constructed(title: string, options: NotificationOptions): Notification | null {
  try {
    return new Notification(title, options);
  } catch {
    return null;
  }
}

async function showByWorker(title: string, options: NotificationOptions): Promise<void> {
  await navigator.serviceWorker.register(WORKER);
  const worker = await navigator.serviceWorker.ready;
  await worker.showNotification(title, options);
}

export const dismissNotification: typeof Phones.dismissNotification = async (id) => {
  shown.get(id)?.close();
  shown.delete(id);
  heardAt.delete(id);
  await withWorker(() => closeByWorker({ tag: id }));
};

async function closeByWorker(which?: GetNotificationOptions): Promise<void> {
  const worker = await navigator.serviceWorker?.getRegistration();
  for (const other of (await worker?.getNotifications(which)) ?? []) other.close();
}

/** Only an installed page has an icon of its own. */
export const setNotificationBadge: typeof Phones.setNotificationBadge = async (count) => {
  if (!('setAppBadge' in navigator)) return;
  await (count > 0 ? navigator.setAppBadge(count) : navigator.clearAppBadge());
};

/** There are no buttons, and all else that a press does is done here. */
export const onNotificationPress: typeof Phones.onNotificationPress = () => {};

export const takeLaunchPress: typeof Phones.takeLaunchPress = async () => null;
