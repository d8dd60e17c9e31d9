import { router, Stack } from 'expo-router';
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { openRoutes } from '@/app.test/open-route';
import { feedCamera } from '../../../test/feed-camera';
import { AppText } from './app-text';
import { QrScanner } from './qr-scanner';

test('who refused the camera reads how to allow it, and goes on from there', async () => {
  let state = 'denied';
  vi.spyOn(navigator.permissions, 'query').mockImplementation(async () => Object({ state }));
  feedCamera('data:image/svg+xml,<svg xmlns="http://www.w3.org/2000/svg"/>');
  await openRoutes(
    {
      './_layout.tsx': () => <Stack screenOptions={{ headerShown: false }} />,
      './scan.tsx': () => <QrScanner hint="Aim" onCode={vi.fn()} onBack={vi.fn()} />,
      './call.tsx': () => <AppText>A call</AppText>,
    },
    '/scan',
  );
  await page.getByRole('button', { name: '前往设置' }).click();
  await expect.element(page.getByRole('alertdialog', { name: '在浏览器中允许' })).toBeVisible();
  state = 'granted';
  await page.getByRole('button', { name: '知道了' }).click();
  await expect.element(page.getByText('Aim')).toBeVisible();

  const cameras = () => document.querySelectorAll('video').length;
  expect(cameras()).toBe(1);
  router.push('/call');
  await expect.element(page.getByText('A call')).toBeVisible();
  await expect.poll(cameras).toBe(0);
  router.back();
  await expect.poll(cameras).toBe(1);
});
