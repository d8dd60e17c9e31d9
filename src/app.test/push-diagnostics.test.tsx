import { beforeAll, expect, test, vi } from 'vitest';
import PushDiagnosticsScreen from '@/app/push-diagnostics';
import { pushLog } from '@/diagnostics/push-diag-log';
import * as clipboard from '@/platform/clipboard';
import { newDid } from './new-did';
import { openRoute } from './open-route';
import { signIn } from './sign-in';

vi.mock('@/platform/clipboard', () => ({ copyText: vi.fn(async () => {}) }));

beforeAll(() => {
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
});

test('the report tells why nothing comes, and can be taken along', async () => {
  const me = newDid('a');
  await signIn(me);
  pushLog('notify', 'warn', 'something was lost');
  const screen = await openRoute(PushDiagnosticsScreen, '/push-diagnostics');
  const report = screen.getByText(/【基础】/);
  await expect.element(report).toHaveTextContent('推送通道 (无)');
  await expect.element(report).toHaveTextContent('something was lost');

  await screen.getByRole('button', { name: '复制全部' }).click();
  await expect.element(screen.getByRole('button', { name: '已复制' })).toBeVisible();
  expect(clipboard.copyText).toHaveBeenLastCalledWith(expect.stringContaining('【账户 1】'));

  await screen.getByRole('button', { name: '清空日志' }).click();
  await expect.element(screen.getByText(/【日志 0 条/)).toBeVisible();
  await screen.getByRole('button', { name: '复制完整 token' }).click();
  await expect.element(screen.getByText('取不到 token')).toBeVisible();
  await screen.getByRole('button', { name: '导出日志' }).click();
  await expect.element(screen.getByRole('status')).toHaveTextContent(/^导出失败|^已导出/);
});
