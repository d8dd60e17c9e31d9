import { expect, test, vi } from 'vitest';
import { type LocalNotification, showNotification } from './notifications';

const CHANNEL = { id: 'c', name: 'Messages', sound: true, vibration: false };

/**
 * Collects what the app passes to the browser's notifications. The permission counts as granted.
 */
function listen(): NotificationOptions[] {
  const told: NotificationOptions[] = [];
  class Shown {
    static permission = 'granted';
    constructor(_title: string, options: NotificationOptions) {
      told.push(options);
    }
  }
  vi.stubGlobal('Notification', Shown);
  return told;
}

const show = (fields: Partial<LocalNotification>) =>
  showNotification({ id: 'group', title: 'Walks', body: 'Hello', channel: CHANNEL, ...fields });

test('what takes the place of another is heard again, but not many at once', async () => {
  const told = listen();
  const now = vi.spyOn(performance, 'now');
  for (const second of [100, 101, 111, 112]) {
    now.mockReturnValue(second * 1000);
    await show({});
  }
  expect(told).toMatchObject([true, false, true, false].map((renotify) => ({ renotify })));
});

test.each([
  { name: 'nobody has touched', hasBeenActive: false, hasToRing: true, silent: false },
  { name: 'somebody has touched', hasBeenActive: true, hasToRing: true, silent: true },
  { name: 'is to be silent', hasBeenActive: false, hasToRing: false, silent: true },
])('a call to a page that $name', async ({ hasBeenActive, hasToRing, silent }) => {
  const told = listen();
  vi.spyOn(navigator, 'userActivation', 'get').mockReturnValue({ hasBeenActive, isActive: false });
  await show({ channel: { ...CHANNEL, sound: false }, callButtons: [], hasToRing });
  expect(told).toMatchObject([{ silent }]);
});

test('what the worker still shows of a closed page goes with the next start', async () => {
  const close = vi.fn();
  const getRegistration = vi.spyOn(navigator.serviceWorker, 'getRegistration');
  getRegistration.mockResolvedValue({
    getNotifications: async () => [{ close }],
  } as unknown as ServiceWorkerRegistration);
  await import(/* @vite-ignore */ `${new URL('./notifications.web.ts', import.meta.url)}?start`);
  await vi.waitFor(() => expect(close).toHaveBeenCalledOnce());
});
