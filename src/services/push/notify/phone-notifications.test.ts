import type { Notification } from 'react-native-notify-kit';
import { expect, test, vi } from 'vitest';
// Imports the phones' version of the file by its full name, because Node would pick
// `notifications.node.ts`.
import { showNotification } from '@/platform/push/notifications.ts';

const shown = vi.hoisted((): string[] => []);
const Platform = vi.hoisted(() => ({ OS: 'ios' }));
/** What an Android phone shows, by id. The oldest one comes first. */
const visible = vi.hoisted(() => new Map<string, Notification>());
/** Up to Android 11, phones silently drop any more notifications of an app. */
const MOST_VISIBLE = 25;

vi.mock('react-native', () => ({ Platform }));

/** Refuses a notification that has a field without a value, as the real package does on iPhones. */
vi.mock('react-native-notify-kit', () => ({
  default: {
    createChannel: async () => {},
    getNotificationCategories: async () => [],
    setNotificationCategories: async () => {},
    async displayNotification(notification: Notification & { id: string; ios: object }) {
      const { id, ios } = notification;
      const refused = Object.entries(ios).filter(([, value]) => typeof value !== 'string');
      if (refused.length > 0) throw new Error(`refused: ${refused}`);
      shown.push('sound' in ios ? `${id} with a sound` : id);
      if (visible.size < MOST_VISIBLE) visible.set(id, notification);
    },
    getDisplayedNotifications: async () =>
      [...visible].map(([id, notification], at) => ({ id, notification, date: `${at}` })),
    async cancelDisplayedNotifications(ids: string[]) {
      for (const id of ids) visible.delete(id);
    },
  },
  ...{ AndroidCategory: { CALL: 'call' }, AndroidImportance: {}, AndroidVisibility: {} },
}));

test('iPhones show what is to be silent, and are heard when somebody calls', async () => {
  const text = { title: 'Ann', body: 'Hello' };
  const channel = { id: 'c', name: 'Messages', sound: false, vibration: false };
  await showNotification({ ...text, id: 'quiet', channel });
  await showNotification({ ...text, id: 'loud', channel: { ...channel, sound: true } });
  await showNotification({ ...text, id: 'call', channel, callButtons: [], hasToRing: true });
  await showNotification({ ...text, id: 'quiet call', channel, callButtons: [] });
  expect(shown).toEqual(['quiet', 'loud with a sound', 'call with a sound', 'quiet call']);
});

test('after many messages, Android still shows the newest ones, and that somebody calls', async () => {
  Platform.OS = 'android';
  visible.clear();
  const channel = { id: 'c', name: 'Messages', sound: false, vibration: false };
  const show = (id: string, call = {}) =>
    showNotification({ id, title: 'Ann', body: 'Hello', channel, ...call });
  await show('a call', { callButtons: [] });
  const messages = Array.from({ length: 60 }, (_, at) => `message ${at}`);
  await Promise.all(messages.map((id) => show(id)));
  // Replaces a notification, so no other one has to make room.
  await show('message 59');
  await show('another call', { callButtons: [] });
  expect([...visible.keys()]).toEqual(['a call', ...messages.slice(-20), 'another call']);
});
