import { router, Stack } from 'expo-router';
import { expect, onTestFinished, test, vi } from 'vitest';
import SyncScreen from '@/app/sync';
import { openRoutes } from './open-route';

vi.mock('@/services/relay/message-runtime', () => ({
  messageRuntime: { syncOffline: async () => {} },
}));
vi.mock('@/services/push/first-login-permission', () => ({
  maybePromptFirstLoginNotifPermission: async () => ({ prompted: false }),
}));

test('the first sync leads home, but closes no page that came above it', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const Nothing = () => null;
  await openRoutes(
    {
      './_layout.tsx': () => <Stack screenOptions={{ headerShown: false }} />,
      './sync.tsx': SyncScreen,
      './chat.tsx': Nothing,
      './index.tsx': Nothing,
    },
    '/sync',
  );
  router.push('/chat');
  await expect.poll(() => location.pathname).toBe('/chat');
  await vi.advanceTimersByTimeAsync(10_000);
  expect(location.pathname).toBe('/chat');
  router.back();
  await expect.poll(() => location.pathname).toBe('/');
});
