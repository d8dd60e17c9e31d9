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

/** Under its name the user finds its settings. Sound and vibration stay as they were when it was made. */
export interface NotificationChannel {
  id: string;
  name: string;
  sound: boolean;
  vibration: boolean;
}

export interface NotificationButton {
  /** What its press is called. */
  action: string;
  title: string;
  /** The app comes to the front with it. */
  opensApp: boolean;
}

export interface LocalNotification {
  /** Whatever was shown under the same one gives way. */
  id: string;
  title: string;
  body: string;
  channel: NotificationChannel;
  /**
   * Only for a call that rings. It then stays until it is dismissed or no call could ring any more, and
   * lights up a locked phone.
   */
  callButtons?: NotificationButton[];
  /** The app rings for the call. Where the system forbids it, the notification has to be heard. */
  hasToRing?: boolean;
}

export interface NotificationPress {
  /** Of the notification. */
  id: string;
  /** Of the button. Beside them a press only brings the app to the front. */
  action?: string;
}

const OPEN = 'default';
const CALL_RINGS_MS = 70_000;

/** Does nothing while the user doesn't allow notifications. */
export async function showNotification(notification: LocalNotification): Promise<void> {
  const { id, title, body, channel, callButtons, hasToRing } = notification;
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
    ios: {
      // Silent without it. One that is there but undefined is refused, and with it the notification.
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
        // Up to Android 11 that leaves the screen dark, as the app's window stays below the lock.
        lightUpScreen: true,
        actions: callButtons.map(({ action, title, opensApp }) => ({
          title,
          pressAction: { id: action, ...(opensApp && { launchActivity: 'default' }) },
        })),
      }),
    },
  });
}

/** Android would read names as HTML, and hide what looks like a tag. */
const plain = (text: string): string =>
  Platform.OS === 'android' ? text.replaceAll('&', '&amp;').replaceAll('<', '&lt;') : text;

export const dismissNotification = (id: string): Promise<void> =>
  notifications.cancelNotification(id);

/** The number on the app's icon. Most Android phones count the notifications themselves. */
export const setNotificationBadge = (count: number): Promise<void> =>
  notifications.setBadgeCount(count);

/** Also hears what is pressed while the app has no screen. To be called once, right at the start. */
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

/** The press that has opened the app, once. */
export async function takeLaunchPress(): Promise<NotificationPress | null> {
  const launch = await notifications.getInitialNotification();
  return launch && toPress(launch.notification, launch.pressAction);
}

const toPress = (
  { id = '' }: Notification,
  pressed: NotificationPressAction | undefined,
): NotificationPress => ({ id, action: pressed?.id === OPEN ? undefined : pressed?.id });

const categoryOf = (buttons: readonly NotificationButton[]): string =>
  buttons.map(({ action }) => action).join(' ');

/** An iPhone knows buttons only by a category, which has to be there before. */
async function offerButtons(buttons: readonly NotificationButton[]): Promise<void> {
  if (Platform.OS !== 'ios') return;
  const id = categoryOf(buttons);
  const others = (await notifications.getNotificationCategories()).filter((one) => one.id !== id);
  const actions = buttons.map(({ action, title, opensApp }) => ({
    ...{ id: action, title, foreground: opensApp },
  }));
  await notifications.setNotificationCategories([...others, { id, actions }]);
}
