import { router, Stack } from 'expo-router';
import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { setScannedOffer } from '@/components/account/pair-session';
import { PairConfirmScreenImpl } from '@/components/account/security/pair-confirm-screen';
import { RevokeScreenImpl } from '@/components/account/security/revoke-screen';
import { TwoFactorScreenImpl } from '@/components/account/security/two-factor-screen';
import { deviceRemovalDeps } from '@/hooks/use-device-removal-watch';
import { createDeferred } from '@/lib/deferred';
import { endorseDeviceOidc, NeedPasswordError, rekeyBackup, revokeDid } from '@/services/identity';
import {
  type DeviceRemovalPorts,
  installDeviceRemovalWatch,
  requestDeviceCheck,
} from '@/services/identity/device-removal-watch';
import type { PairQrOffer } from '@/services/identity/pairing/pair-session';
import { authSnapshot } from '@/state/chats';
import { isTwoFactorEnabled, setTwoFactorEnabled } from '@/state/two-factor';
import { newDid } from './new-did';
import { openRoutes } from './open-route';
import { signIn } from './sign-in';

vi.mock('@/components/account/use-reauth', () => ({
  ReauthCancelled: class extends Error {},
  useReauth: () => ({ acquire: async () => ({ kind: 'oidc' }) }),
}));
vi.mock('@/services/identity', async (original) => ({
  ...(await original<object>()),
  endorseDeviceOidc: vi.fn(),
  rekeyBackup: vi.fn(),
  revokeDid: vi.fn(),
}));

const Nothing = () => null;

async function open(address: string) {
  const routes = {
    './_layout.tsx': () => <Stack screenOptions={{ headerShown: false }} />,
    './revoke.tsx': RevokeScreenImpl,
    './two-factor.tsx': TwoFactorScreenImpl,
    './pair-confirm.tsx': PairConfirmScreenImpl,
    './privacy.tsx': Nothing,
    './elsewhere.tsx': Nothing,
    './index.tsx': Nothing,
  };
  const screen = await openRoutes(routes, address);
  const button = (name: string) => screen.getByRole('button', { name, exact: true });
  return { screen, button };
}

test('nobody turns back from a revocation that is under way, and would believe it cancelled', async () => {
  await signIn(newDid('a'));
  const { screen, button } = await open('/revoke');
  const revocation = createDeferred<void>();
  vi.mocked(revokeDid)
    .mockRejectedValueOnce(new NeedPasswordError())
    .mockReturnValueOnce(revocation.promise);
  await expect.element(screen.getByRole('dialog', { name: '注销 DID' })).toBeVisible();
  await screen.getByRole('textbox').fill('注销');
  await button('注销').click();
  await screen.getByPlaceholder('输入密码').fill('secret1');
  await button('验证并注销').click();
  await expect.element(button('注销中…')).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await expect.element(button('注销中…')).toBeVisible();

  revocation.reject(new NeedPasswordError());
  await expect.element(screen.getByText('密码错误')).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await expect.element(button('取消')).toBeVisible();
});

test('who was cut off right after the store had ended the identity is signed out on the same page', async () => {
  const did = newDid('d');
  await signIn(did);
  const signOut = vi.fn(async () => 'welcome' as const);
  const uninstall = installDeviceRemovalWatch({
    currentBinding: async () => ({ did, deviceId: 'd1', gen: 1 }),
    accountRevoked: async () => true,
    inCall: () => false,
    onAccountRevoked() {},
    signOut,
  } as Partial<DeviceRemovalPorts> as DeviceRemovalPorts);
  const { screen, button } = await open('/revoke');
  await screen.getByRole('textbox').fill('注销');
  await requestDeviceCheck('did-revoked');
  expect(signOut).toHaveBeenCalledOnce();

  vi.mocked(revokeDid).mockReturnValueOnce(new Promise(() => {}));
  await button('注销').click();
  await expect.element(screen.getByText('正在确认注销…')).toBeVisible();
  await requestDeviceCheck('did-revoked');
  expect(signOut).toHaveBeenCalledOnce();
  uninstall();
});

test('what an ended identity leaves on the phone goes only when its owner wants it, twice', async () => {
  const did = newDid('e');
  await signIn(did);
  const { screen, button } = await open('/elsewhere');
  deviceRemovalDeps.onAccountRevoked('switched', did);
  const notice = screen.getByRole('alertdialog', { name: '该账号已注销' });
  await expect.element(notice).toHaveTextContent('它的聊天记录和文件仍在此设备上');
  await button('移除').click();
  await button('取消').click();
  await expect.element(notice).toBeVisible();
  expect(authSnapshot().loggedIn).toBe(true);
  await button('移除').click();
  await expect.element(screen.getByRole('alertdialog', { name: '移除身份' })).toBeVisible();
  await button('移除').click();
  await expect.poll(() => authSnapshot().loggedIn).toBe(false);
});

test('a two-step password that is off at last takes nobody out of another page', async () => {
  const did = newDid('b');
  await signIn(did);
  await setTwoFactorEnabled(did, true);
  const { screen, button } = await open('/privacy');
  router.push('/two-factor');
  const change = createDeferred<void>();
  vi.mocked(rekeyBackup).mockReturnValueOnce(change.promise);
  await button('关闭两步验证').click();
  await screen.getByRole('textbox').fill('secret1');
  await userEvent.keyboard('{Enter}');
  await expect.element(screen.getByText('正在关闭两步验证…')).toBeVisible();
  router.push('/elsewhere');
  await expect.poll(() => location.pathname).toBe('/elsewhere');
  change.resolve();
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(location.pathname).toBe('/elsewhere');
  router.back();
  await expect.poll(() => location.pathname).toBe('/privacy');
});

test('who lets a device in with a two-step password has one on all devices', async () => {
  await signIn(newDid('c'));
  setScannedOffer({ expiry: Number.MAX_SAFE_INTEGER } as PairQrOffer);
  const { screen, button } = await open('/pair-confirm');
  vi.mocked(endorseDeviceOidc).mockRejectedValueOnce(new NeedPasswordError());
  await button('确认').click();
  await screen.getByPlaceholder('输入密码').fill('secret1');
  expect(isTwoFactorEnabled()).toBe(false);
  await userEvent.keyboard('{Enter}');
  await expect.poll(isTwoFactorEnabled).toBe(true);
});
