import { expect, test, vi } from 'vitest';
import { listenOnLoopback } from '../loopback.ts';
import { createPushService } from './push-service.ts';

test('a phone hears what came while it was off, and where the app was then', async () => {
  const service = createPushService();
  const server = await listenOnLoopback(() => {}, 0, service.upgrade);
  vi.stubEnv('MESSENGER_PUSH', `ws://127.0.0.1:${server.port}/push/`);
  const { loadFirebaseMessaging } = await import('@/platform/push/firebase-messaging');
  const { setAppState } = await import('@/platform/app-state.node');
  const messaging = await loadFirebaseMessaging();
  if (!messaging) throw new Error('there is a service');

  const [inFront, inBackground] = [vi.fn(), vi.fn(async () => {})];
  const token = await messaging.getToken();
  expect(await messaging.getToken()).toBe(token);
  service.send(token, { ref: '1' });
  messaging.onMessage(inFront);
  await vi.waitFor(() => expect(inFront.mock.calls).toEqual([[{ data: { ref: '1' } }]]));
  setAppState('background');
  service.send(token, { ref: '2' });
  messaging.setBackgroundMessageHandler(inBackground);
  await vi.waitFor(() => expect(inBackground.mock.calls).toEqual([[{ data: { ref: '2' } }]]));

  const refreshed = vi.fn();
  messaging.onTokenRefresh(refreshed);
  await messaging.deleteToken();
  const next = await messaging.getToken();
  expect(next).not.toBe(token);
  expect(refreshed).toHaveBeenCalledWith(next);
  await server.stop();
});
