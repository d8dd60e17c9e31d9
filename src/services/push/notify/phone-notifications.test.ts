import { expect, test, vi } from 'vitest';
// Imports the phones' version of the file by its full name, because Node would pick
// `notifications.node.ts`.
import { showNotification } from '@/platform/push/notifications.ts';

const shown = vi.hoisted((): string[] => []);

vi.mock('react-native', () => ({ Platform: { OS: 'ios' } }));

/** Refuses a notification that has a field without a value, as the real package does on iPhones. */
vi.mock('react-native-notify-kit', () => ({
  default: {
    createChannel: async () => {},
    getNotificationCategories: async () => [],
    setNotificationCategories: async () => {},
    async displayNotification({ id, ios }: { id: string; ios: object }) {
      const refused = Object.entries(ios).filter(([, value]) => typeof value !== 'string');
      if (refused.length > 0) throw new Error(`refused: ${refused}`);
      shown.push('sound' in ios ? `${id} with a sound` : id);
    },
  },
  ...{ AndroidCategory: {}, AndroidImportance: {}, AndroidVisibility: {} },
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
