import type * as Phones from './notifications';

const shown = new Map<string, Notification>();

/** A page can show them only while it is open, and gives them no buttons. */
export const showNotification: typeof Phones.showNotification = async (notification) => {
  const { id, title, body, channel, callButtons } = notification;
  if (!('Notification' in window) || Notification.permission !== 'granted') return;
  const own = new Notification(title, {
    ...{ body, tag: id, silent: !channel.sound },
    requireInteraction: callButtons !== undefined,
  });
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

export const dismissNotification: typeof Phones.dismissNotification = async (id) => {
  shown.get(id)?.close();
  shown.delete(id);
};

/** Only an installed page has an icon of its own. */
export const setNotificationBadge: typeof Phones.setNotificationBadge = async (count) => {
  if (!('setAppBadge' in navigator)) return;
  await (count > 0 ? navigator.setAppBadge(count) : navigator.clearAppBadge());
};

/** There are no buttons, and all else that a press does is done here. */
export const onNotificationPress: typeof Phones.onNotificationPress = () => {};

export const takeLaunchPress: typeof Phones.takeLaunchPress = async () => null;
