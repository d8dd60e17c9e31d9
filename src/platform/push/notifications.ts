import { Platform } from 'react-native';
import notifications, {
  AndroidCategory,
  AndroidImportance,
  AndroidVisibility,
  type Event,
  EventType,
  type Notification,
  type NotificationPressAction,
} from 'react-native-notify-kit';
import { logFailure } from '@/lib/errors';
import { createQueue } from '@/lib/queue';

/**
 * A category of notifications in the phone's settings. After it was created, only the user can
 * change its sound and vibration.
 */
export interface NotificationChannel {
  id: string;
  name: string;
  sound: boolean;
  vibration: boolean;
}

export interface NotificationButton {
  /** The name that `onNotificationPress` gets when this button is pressed. */
  action: string;
  title: string;
  /** Whether pressing the button brings the app to the front. */
  opensApp: boolean;
}

export interface LocalNotification {
  /** A notification replaces a visible one with the same id. */
  id: string;
  title: string;
  body: string;
  channel: NotificationChannel;
  /**
   * The buttons of a ringing call. A notification with them lights up a locked phone, and stays
   * until it is dismissed or, on Android, the longest ringing time is over.
   */
  callButtons?: NotificationButton[];
  /**
   * Whether the call has to be heard. The app itself rings, so the notification only makes a sound
   * where the system may prevent that.
   */
  hasToRing?: boolean;
  /** Texts that aren't shown, but come back when the user presses the notification. */
  data?: Record<string, string>;
}

export interface NotificationPress {
  /** The id of the notification that the user pressed. */
  id: string;
  /**
   * The button's `action`. Missing if the user pressed beside the buttons, which only brings the
   * app to the front.
   */
  action?: string;
  /** The `data` of the notification as the user saw it. */
  data?: Record<string, unknown>;
}

const OPEN = 'default';
const CALL_RINGS_MS = 70_000;
/**
 * How many notifications may be visible on Android, besides those of calls. Android silently drops
 * an app's 51st notification, and up to Android 11 the 26th, even if somebody calls.
 */
const MOST_ON_ANDROID = 20;

/** Without this queue, messages that arrive at once would all count on the same free place. */
const inTurn = createQueue();

/** Shows nothing, and may reject, if the user hasn't allowed notifications. */
export async function showNotification(notification: LocalNotification): Promise<void> {
  if (Platform.OS !== 'android' || notification.callButtons) return show(notification);
  await inTurn(async () => {
    await makeRoom(notification.id).catch(logFailure('[push] no room for a notification:'));
    await show(notification);
  });
}

/**
 * Removes the oldest notifications, but none of a call, so that another one can be shown. One with
 * the same id needs no room, because the new one replaces it.
 */
async function makeRoom(forId: string): Promise<void> {
  const oldest = (await notifications.getDisplayedNotifications())
    .filter(
      ({ id, notification }) =>
        id !== forId && notification.android?.category !== AndroidCategory.CALL,
    )
    .sort((one, other) => Number(other.date) - Number(one.date))
    .slice(MOST_ON_ANDROID - 1);
  await notifications.cancelDisplayedNotifications(oldest.flatMap(({ id }) => id ?? []));
}

async function show(notification: LocalNotification): Promise<void> {
  const { id, title, body, channel, callButtons, hasToRing, data } = notification;
  await notifications.createChannel({
    id: channel.id,
    name: channel.name,
    importance: AndroidImportance.HIGH,
    sound: channel.sound ? 'default' : undefined,
    vibration: channel.vibration,
  });
  if (callButtons) await offerButtons(callButtons);
  const pressAction = { id: OPEN, launchActivity: 'default' };
  await notifications.displayNotification({
    ...{ id, title: plain(title), body: plain(body) },
    ...(data && { data }),
    ios: {
      // Without `sound` the notification is silent. The package for notifications rejects one in
      // which `sound` is there, but `undefined`.
      ...((channel.sound || hasToRing) && { sound: 'default' }),
      ...(callButtons && {
        categoryId: categoryOf(callButtons),
        interruptionLevel: 'timeSensitive',
      }),
    },
    android: {
      channelId: channel.id,
      smallIcon: 'ic_notification',
      pressAction,
      ...(callButtons && {
        category: AndroidCategory.CALL,
        visibility: AndroidVisibility.PUBLIC,
        ongoing: true,
        autoCancel: false,
        timeoutAfter: CALL_RINGS_MS,
        fullScreenAction: pressAction,
        // Up to Android 11, `fullScreenAction` alone leaves the screen dark, because the app's
        // window stays below the lock screen.
        lightUpScreen: true,
        actions: callButtons.map(({ action, title, opensApp }) => ({
          title,
          pressAction: { id: action, ...(opensApp && { launchActivity: 'default' }) },
        })),
      }),
    },
  });
}

/**
 * Escapes the text, because Android would interpret it as HTML and hide whatever looks like a tag.
 */
const plain = (text: string): string =>
  Platform.OS === 'android' ? text.replaceAll('&', '&amp;').replaceAll('<', '&lt;') : text;

export const dismissNotification = (id: string): Promise<void> =>
  notifications.cancelNotification(id);

/** Sets the number on the app's icon. Most Android phones count the notifications themselves. */
export const setNotificationBadge = (count: number): Promise<void> =>
  notifications.setBadgeCount(count);

/**
 * The listener is also called while the app has no screen. Has to be set once, right at the start.
 */
export function onNotificationPress(listener: (press: NotificationPress) => Promise<void>): void {
  const hear = async ({ type, detail }: Event): Promise<void> => {
    const isPress = type === EventType.PRESS || type === EventType.ACTION_PRESS;
    if (isPress && detail.notification) {
      await listener(toPress(detail.notification, detail.pressAction));
    }
  };
  notifications.onBackgroundEvent(hear);
  notifications.onForegroundEvent((event) => void hear(event));
}

/**
 * The press on a notification that has started the app or, on Android, only brought it to the
 * front. On Android, later calls may return it again, but without `action`.
 */
export async function takeLaunchPress(): Promise<NotificationPress | null> {
  const launch = await notifications.getInitialNotification();
  return launch && toPress(launch.notification, launch.pressAction);
}

const toPress = (
  { id = '', data }: Notification,
  pressed: NotificationPressAction | undefined,
): NotificationPress => ({ id, data, action: pressed?.id === OPEN ? undefined : pressed?.id });

const categoryOf = (buttons: readonly NotificationButton[]): string =>
  buttons.map(({ action }) => action).join(' ');

/**
 * Registers the buttons as a category of notifications, because an iPhone shows only registered
 * ones.
 */
async function offerButtons(buttons: readonly NotificationButton[]): Promise<void> {
  if (Platform.OS !== 'ios') return;
  const id = categoryOf(buttons);
  const others = (await notifications.getNotificationCategories()).filter((one) => one.id !== id);
  const actions = buttons.map(({ action, title, opensApp }) => ({
    ...{ id: action, title, foreground: opensApp },
  }));
  await notifications.setNotificationCategories([...others, { id, actions }]);
}
