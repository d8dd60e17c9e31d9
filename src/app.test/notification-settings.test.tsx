import { beforeAll, expect, test, vi } from 'vitest';
import MineScreen from '@/app/(tabs)/mine';
import NotificationsScreen from '@/app/notifications';
import {
  checkNotificationPermission,
  ensureNotificationPermission,
} from '@/platform/push/notification-permission';
import { notifyPrefs } from '@/state/notify-prefs';
import { newDid } from './new-did';
import { openRoutes } from './open-route';
import { signIn } from './sign-in';

vi.mock('@/platform/push/notification-permission', { spy: true });

beforeAll(() => signIn(newDid('a')));

const open = (address: string) =>
  openRoutes({ './mine.tsx': MineScreen, './notifications.tsx': NotificationsScreen }, address);

test('the switch over all others keeps what they were', async () => {
  const { getByRole } = await open('/mine');
  await getByRole('button', { name: '通知与声音' }).click();
  const switchOf = (name: string) => getByRole('switch', { name });
  const all = switchOf('接收通知');
  const direct = switchOf('私聊消息');
  const groups = switchOf('群消息');
  await groups.click();
  await getByRole('button', { name: /通知预览/ }).click();
  await getByRole('radio', { name: /隐藏发件人与内容/ }).click();
  await expect.element(getByRole('button', { name: /通知预览.*隐藏发件人与内容/ })).toBeVisible();

  await all.click();
  await expect.element(direct).not.toBeChecked();
  await expect.element(direct).toBeDisabled();
  expect(getByRole('button', { name: /通知预览/ }).query()).toBeNull();

  await all.click();
  await expect.element(direct).toBeChecked();
  await expect.element(groups).not.toBeChecked();
  expect(notifyPrefs()).toMatchObject({
    receive: true,
    categories: { dm: true, group: false, call: true, system: true },
    preview: 'hidden',
  });
});

test('the browser asks, and after a refusal the app says where to allow it', async () => {
  const permission = vi.mocked(checkNotificationPermission).mockResolvedValue('undetermined');
  vi.mocked(ensureNotificationPermission).mockResolvedValueOnce('denied');
  const { getByRole, getByText } = await open('/notifications');
  const warning = getByText('系统通知权限未开启，应用内设置不会生效');
  const row = getByRole('button', { name: /前往系统通知设置/ });
  await expect.element(row).toHaveTextContent('未开启');
  await expect.element(warning).toBeVisible();

  await row.click();
  permission.mockResolvedValue('granted');
  await getByRole('button', { name: '知道了' }).click();
  await expect.element(getByText('已开启')).toBeVisible();
  expect(warning.query()).toBeNull();

  permission.mockResolvedValue('denied');
  document.dispatchEvent(new Event('visibilitychange'));
  await expect.element(warning).toBeVisible();
});
