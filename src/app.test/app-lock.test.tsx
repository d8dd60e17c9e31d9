import { router, Stack } from 'expo-router';
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import AppLockScreen from '@/app/app-lock';
import { LockGate } from '@/components/app-lock/lock-gate';
import { AppText } from '@/components/ui/app-text';
import { disableAppLock, hydrateAppLock, setAppLockPin } from '@/services/app-lock/app-lock';
import { newDid } from './new-did';
import { openRoutes } from './open-route';
import { signIn } from './sign-in';

const PIN = '246810';
const Chats = () => <AppText>Chats</AppText>;
const Talk = () => <AppText>A secret</AppText>;

beforeAll(() => signIn(newDid('a')));
beforeEach(async () => {
  vi.spyOn(console, 'info').mockReturnValue();
  await page.viewport(360, 640);
  await hydrateAppLock(true);
});
afterEach(() => disableAppLock());

const open = (address: string) =>
  openRoutes(
    {
      './_layout.tsx': () => (
        <Stack
          screenOptions={{ headerShown: false }}
          layout={({ children }) => <LockGate>{children}</LockGate>}
        />
      ),
      './index.tsx': Chats,
      './talk.tsx': Talk,
      './app-lock.tsx': AppLockScreen,
    },
    address,
  );

async function type(pin: string) {
  for (const digit of pin) await userEvent.keyboard(digit);
}

test('try', async () => {
  const screen = await open('/');
  await expect.element(screen.getByText('Chats')).toBeVisible();
  router.push('/talk');
  await expect.element(screen.getByText('A secret')).toBeVisible();
  await setAppLockPin(PIN);
  await hydrateAppLock(true);
  await expect.element(screen.getByText('输入密码解锁')).toBeVisible();
  console.log(document.body.textContent, location.pathname);
  await page.screenshot({ path: '../../node_modules/.lock-shots/lock.png' });
  router.push('/app-lock');
  await new Promise((r) => setTimeout(r, 300));
  console.log(document.body.textContent, location.pathname);
  await type(PIN);
  await expect.element(screen.getByText('自动锁定')).toBeVisible();
  console.log(document.body.textContent, location.pathname);
  await page.screenshot({ path: '../../node_modules/.lock-shots/settings.png' });
  router.back();
  await expect.element(screen.getByText('A secret')).toBeVisible();
  console.log(document.body.textContent, location.pathname);
});
