import { router, Stack } from 'expo-router';
import { expect, test, vi } from 'vitest';
import { openRoutes } from '@/app.test/open-route';
import { goHome } from './go-root';

test('home is home also in a browser that takes its time to go back', async () => {
  const page = (name: string) => () => <p>{name}</p>;
  const screen = await openRoutes(
    {
      './_layout.tsx': () => <Stack screenOptions={{ headerShown: false }} />,
      './index.tsx': page('Chats'),
      './me.tsx': page('Me'),
      './identities.tsx': page('Identities'),
    },
    '/me',
  );
  router.push('/identities');
  await expect.poll(() => location.pathname).toBe('/identities');

  const { go } = history;
  const arrived = new Promise((resolve) => addEventListener('popstate', resolve, { once: true }));
  vi.spyOn(history, 'go').mockImplementation(
    (steps) => void setTimeout(() => go.call(history, steps), 300),
  );
  goHome();
  await arrived;
  await expect.poll(() => location.pathname).toBe('/');
  await expect.element(screen.getByText('Chats')).toBeVisible();
});
