import { logFailure } from '@/lib/errors';
import { nowMonotonic } from '@/lib/monotonic-clock';
import { createQueue } from '@/lib/queue';
import type * as Phones from './notifications';

/** Phones' browsers show notifications only from a service worker. */
const WORKER = '/notifications.js';

/**
 * Many notifications can arrive at once, for example after the computer has slept. Within this
 * time, only the first of those with the same id makes a sound.
 */
const QUIET_MS = 10_000;

const shown = new Map<string, Notification>();
const heardAt = new Map<string, number>();

/**
 * Calls to the worker run one after another: Chromium loses a notification that is shown while all
 * of them are being listed.
 */
const withWorker = createQueue();

// Removes the notifications of earlier pages: those that the service worker has shown don't
// disappear when their page is closed.
withWorker(() => closeByWorker()).catch(logFailure('[push] 撤回通知失败:'));

/** Works only while the page is open. The notification has no buttons. */
export const showNotification: typeof Phones.showNotification = async (notification) => {
  const { id, title, body, channel, callButtons, hasToRing } = notification;
  if (!('Notification' in window) || Notification.permission !== 'granted') return;
  // The page can't play a ringtone before the user has clicked somewhere. Until then, the
  // notification itself makes the sound.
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
    // If a new notification with the same id has closed this one, `shown` keeps the new one.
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

/** Only an installed page has an icon that can show a number. */
export const setNotificationBadge: typeof Phones.setNotificationBadge = async (count) => {
  if (!('setAppBadge' in navigator)) return;
  await (count > 0 ? navigator.setAppBadge(count) : navigator.clearAppBadge());
};

/**
 * Does nothing, because notifications have no buttons here. A click on one only brings the page to
 * the front.
 */
export const onNotificationPress: typeof Phones.onNotificationPress = () => {};

export const takeLaunchPress: typeof Phones.takeLaunchPress = async () => null;
