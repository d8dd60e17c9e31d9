import { expect, test } from 'vitest';
import AccountStatusScreen from '@/app/account-status';
import { openRoute } from './open-route';

test.each([
  ['', '该 Google 账号尚未创建身份', '创建身份', '/register?add=1&autostart=google'],
  [
    'kind=none&method=apple',
    '该 Apple 账号尚未创建身份',
    '创建身份',
    '/register?add=1&autostart=apple',
  ],
  [
    'method=wallet&wallet=coinbase',
    '该地址尚未创建身份',
    '创建身份',
    '/register-wallet?wallet=coinbase',
  ],
  ['kind=unregistered', '服务器不认识原身份', '创建身份', '/register?add=1&autostart=google'],
  ['kind=missing', '找不到原身份的备份', '创建身份', '/register?add=1&autostart=google'],
  ['kind=cooldown&method=apple', '该 Apple 账号已注销', '返回', '/'],
])('"%s" says %s', async (query, message, button, destination) => {
  const screen = await openRoute(AccountStatusScreen, `/account-status?${query}`);
  await expect.element(screen.getByRole('heading', { name: message })).toBeVisible();
  await screen.getByText(button, { exact: true }).last().click();
  await expect.poll(() => location.pathname + location.search).toBe(destination);
});
