import { expect, test, vi } from 'vitest';
import type { FirebaseMessaging } from '@/platform/push/firebase-messaging';
import { createFcmChannel } from './fcm-channel';

function setUp(changed: Partial<FirebaseMessaging> | null = {}) {
  vi.useFakeTimers();
  for (const level of ['log', 'info', 'warn', 'error'] as const) {
    vi.spyOn(console, level).mockReturnValue();
  }
  const stored = new Map<string, unknown>();
  const messaging = {
    getToken: async () => 'new',
    deleteToken: async () => {},
    onTokenRefresh: vi.fn(() => () => {}),
    onMessage: vi.fn(() => () => {}),
    setBackgroundMessageHandler: () => {},
    ...changed,
  };
  const channel = createFcmChannel({
    loadMessaging: async () => changed && messaging,
    kvGet: async (key) => stored.get(key),
    kvSet: async (key, value) => void stored.set(key, value),
  });
  const remember = (token: string) => stored.set('push.fcm.last-token.v1', token);
  return { channel, messaging, remember, stored };
}

test.each([
  { name: 'fails', getToken: () => Promise.reject(new Error('offline')) },
  { name: 'gives an empty one', getToken: async () => '' },
  { name: 'never answers', getToken: () => new Promise<string>(() => {}) },
])('the last token counts when the service $name', async ({ getToken }) => {
  const { channel, remember } = setUp({ getToken });
  const registered = channel.register();
  await vi.advanceTimersByTimeAsync(20_000);
  expect(await registered).toBeNull();

  remember('old');
  const again = channel.register();
  await vi.advanceTimersByTimeAsync(20_000);
  expect(await again).toEqual({ primary: 'old' });
});

test('a token is forgotten only once the service has deleted it', async () => {
  const deleteToken = vi.fn(async () => {}).mockRejectedValueOnce(new Error('offline'));
  const { channel, stored } = setUp({ deleteToken });
  expect(await channel.register()).toEqual({ primary: 'new' });
  await channel.unregister();
  expect([...stored.values()]).toEqual(['new']);
  await channel.unregister();
  expect([...stored.values()]).toEqual([null]);
});

test('whoever left before the service was loaded hears nothing', async () => {
  const { channel, messaging } = setUp();
  channel.onMessage(() => {})();
  const end = channel.onTokenRefresh(() => {});
  await channel.isAvailable();
  expect(messaging.onMessage).not.toHaveBeenCalled();
  expect(messaging.onTokenRefresh).toHaveBeenCalledOnce();
  end();
});

test('without a service there are no pushes, and nothing fails', async () => {
  const { channel } = setUp(null);
  expect(await channel.isAvailable()).toBe(false);
  expect(await channel.register()).toBeNull();
  await channel.unregister();
  await channel.setBackgroundHandler(async () => {});
  channel.onMessage(() => {})();
});
