import { router } from 'expo-router';
import { expect, test } from 'vitest';
import { AppText } from '@/components/ui/app-text';
import { RootStack } from '@/navigation/root-stack';
import { openRoutes } from './open-route';

test('a page that is pressed twice opens once, and again as soon as it has been left', async () => {
  const { getByText } = await openRoutes(
    {
      './_layout.tsx': () => <RootStack around={(pages) => <>{pages}</>} />,
      './index.tsx': () => <AppText>Home</AppText>,
      './about.tsx': () => <AppText>About us</AppText>,
    },
    '/',
  );
  await expect.element(getByText('Home')).toBeVisible();
  for (const goBack of [router.back, () => history.back(), router.back]) {
    router.push('/about');
    router.push('/about');
    await expect.element(getByText('About us')).toBeVisible();
    await expect.poll(() => location.pathname).toBe('/about');
    goBack();
    await expect.poll(() => location.pathname).toBe('/');
    await expect.element(getByText('About us')).not.toBeInTheDocument();
    await expect.element(getByText('Home')).toBeVisible();
  }
});
