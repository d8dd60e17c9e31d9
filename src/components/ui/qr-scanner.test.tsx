import { SafeAreaInsetsContext } from 'react-native-safe-area-context';
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { feedCamera } from '../../../test/feed-camera';
import { QrScanner } from './qr-scanner';

test('who refused the camera reads how to allow it, and goes on from there', async () => {
  let state = 'denied';
  vi.spyOn(navigator.permissions, 'query').mockImplementation(async () => Object({ state }));
  feedCamera('data:image/svg+xml,<svg xmlns="http://www.w3.org/2000/svg"/>');
  await render(
    <SafeAreaInsetsContext value={{ top: 0, bottom: 0, left: 0, right: 0 }}>
      <QrScanner hint="Aim" onCode={vi.fn()} onBack={vi.fn()} />
    </SafeAreaInsetsContext>,
  );
  await page.getByRole('button', { name: '前往设置' }).click();
  await expect.element(page.getByRole('alertdialog', { name: '在浏览器中允许' })).toBeVisible();
  state = 'granted';
  await page.getByRole('button', { name: '知道了' }).click();
  await expect.element(page.getByText('Aim')).toBeVisible();
});
