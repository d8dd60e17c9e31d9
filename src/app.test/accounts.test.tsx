import { router } from 'expo-router';
import { expect, test, vi } from 'vitest';
import AccountsScreen from '@/app/accounts';
import { AppText } from '@/components/ui/app-text';
import { bindPushAccount, unbindPushAccount } from '@/services/push/registration/push-lifecycle';
import { newDid } from './new-did';
import { openRoutes } from './open-route';
import { signIn } from './sign-in';

// Simulates a phone with push notifications.
vi.mock('@/services/push/registration/push-lifecycle', async (original) => ({
  ...(await original<object>()),
  bindPushAccount: vi.fn(async () => {}),
  unbindPushAccount: vi.fn(async () => 'done'),
}));

const openAccounts = () =>
  openRoutes(
    {
      './accounts.tsx': AccountsScreen,
      './login.tsx': () => <AppText>Log in</AppText>,
      './index.tsx': () => null,
    },
    '/accounts',
  );

test('on a slow network a change of identity covers the page until it is through', async () => {
  await signIn(newDid('a'));
  await signIn(newDid('b'));
  let release = (_: 'done') => {};
  vi.mocked(unbindPushAccount).mockReturnValue(new Promise((resolve) => (release = resolve)));
  const screen = await openAccounts();
  await screen.getByRole('radio', { checked: false }).click();
  await expect.element(screen.getByText('正在切换到')).toBeVisible();
  release('done');
  // The identity has to sign in again, because it has no keys on this device.
  await expect.element(screen.getByText('需要重新登录')).toBeVisible();
  await expect.element(screen.getByText('正在切换到')).not.toBeInTheDocument();
});

test('pushes come again for who adds no identity, also after the app was locked meanwhile', async () => {
  const did = newDid('c');
  await signIn(did);
  vi.mocked(unbindPushAccount).mockResolvedValue('done');
  const before = await openAccounts();
  await before.getByRole('button', { name: '添加身份' }).click();
  await before.getByRole('button', { name: '登录已有身份' }).click();
  await expect.element(before.getByText('Log in')).toBeVisible();
  vi.mocked(bindPushAccount).mockClear();
  await before.unmount();
  await openAccounts();
  await vi.waitFor(() => expect(bindPushAccount).toHaveBeenCalledExactlyOnceWith(did));
});

test('whoever leaves before an identity can be added stays where they are, and pushes come again', async () => {
  const did = newDid('d');
  await signIn(did);
  let release = (_: 'done') => {};
  vi.mocked(unbindPushAccount).mockReturnValue(new Promise((resolve) => (release = resolve)));
  const screen = await openAccounts();
  await screen.getByRole('button', { name: '添加身份' }).click();
  await screen.getByRole('button', { name: '登录已有身份' }).click();
  await expect.element(screen.getByRole('progressbar')).toBeVisible();
  router.replace('/');
  await expect.poll(() => location.pathname).toBe('/');
  vi.mocked(bindPushAccount).mockClear();
  release('done');
  await vi.waitFor(() => expect(bindPushAccount).toHaveBeenCalledExactlyOnceWith(did));
  expect(location.pathname).toBe('/');
});
