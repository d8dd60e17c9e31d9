import { expect } from 'vitest';
import { test } from './kit.ts';

const ADA = 'ada@example.com';

test('a new person gets an identity, which a second phone brings back', async ({
  openPhone,
  startPhone,
}) => {
  const ada = await openPhone('ada');
  await ada.press('创建身份');
  const picture = ada.page.waitForRequest(/identity-success/);
  await ada.signIn('使用 Google 账号创建', ADA);
  await ada.see('身份创建成功');
  // The page's URL contains the e-mail address, which must not reach the log of the web server.
  expect(await (await picture).headerValue('referer')).not.toContain('?');
  await ada.press('开始聊天');
  await ada.see('还没有聊天');
  await ada.reload();
  await ada.see('还没有聊天');

  const laptop = await startPhone('laptop');
  const did = await laptop.recover('google', ADA);
  expect(did).not.toBeNull();

  // Ada tries to create another identity with the same Google account. That fails, and her devices
  // stay signed in.
  await ada.open('/register?add=1');
  await ada.signIn('使用 Google 账号创建', ADA);
  await ada.see('该 Google 账号已有 DID 身份');
  await ada.press('返回');
  await ada.see('还没有聊天');
  expect(await laptop.devices()).toMatchObject([{ revoked: false }, { revoked: false }]);

  await laptop.setPassword('', 'blue moon');

  const tablet = await openPhone('tablet');
  await tablet.press('已有身份');
  await tablet.signIn('使用 Google 账号登录', ADA);
  await tablet.write('输入密码', 'red moon');
  await tablet.page.keyboard.press('Enter');
  await tablet.see('密码错误');
  await tablet.write('输入密码', 'blue moon');
  await tablet.page.keyboard.press('Enter');
  await tablet.see('登录成功 · 正在同步会话');
  await tablet.see('还没有聊天');
  await expect.poll(() => laptop.devices()).toHaveLength(3);
});

test('who signs in with Apple and has no identity gets one, on every phone the same', async ({
  openPhone,
  startPhone,
}) => {
  const phone = await openPhone('phone');
  await phone.press('已有身份');
  await phone.signIn('使用 Apple 账号登录', ADA);
  await phone.see('该 Apple 账号尚未创建身份');
  await phone.signIn('创建身份', ADA);
  await phone.see('Apple 账号');
  await phone.press('开始聊天');
  await phone.see('还没有聊天');

  const laptop = await startPhone('laptop');
  expect(await laptop.recover('apple', ADA)).not.toBeNull();
  expect(await laptop.devices()).toHaveLength(2);
});

test('a wallet pays for an identity, and brings it back on another phone', async ({
  openPhone,
  network,
}) => {
  const [phone, tablet] = [await openPhone('phone'), await openPhone('tablet')];
  await phone.press('创建身份');
  await phone.press('MetaMask');
  await phone.press('Connect');
  await phone.press('继续');
  await phone.press('Sign');
  await phone.page.route('**/v1/transfers/**', (request) => request.fulfill({ status: 400 }));
  await phone.press('我已付款');
  await phone.see('未查询到支付记录');
  await phone.press('返回');
  await phone.page.unroute('**/v1/transfers/**');
  await phone.press('我已付款');
  await phone.see('已支付完成');
  await phone.press('继续');
  await phone.press('签名');
  await phone.press('Sign');
  await phone.press('Sign');
  await phone.press('开始聊天');
  await phone.see('还没有聊天');
  expect(network.state.payments.list().filter(({ usedFor }) => usedFor)).toHaveLength(1);

  await tablet.press('已有身份');
  await tablet.press('WalletConnect');
  await tablet.press('Connect');
  await tablet.press('Sign');
  await tablet.see('登录成功 · 正在同步会话');
  await tablet.see('还没有聊天');
});
