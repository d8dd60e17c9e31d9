import { expect } from 'vitest';
import type { Phone } from './browser-phone.ts';
import { test } from './kit.ts';

const PIN = '246810';

const type = ({ page }: Phone, digits: string) => page.keyboard.type(digits);

const toggle = ({ page }: Phone) => page.getByRole('switch', { name: '应用锁' }).click();

test('a PIN keeps strangers out, while messages go on coming in', async ({
  openPhone,
  startPhone,
}) => {
  const [ann, ben] = await Promise.all([openPhone('ann'), startPhone('ben')]);
  const [did] = await Promise.all([ann.signUp(), ben.create('google', 'ben@example.com')]);
  const say = (text: string) => ben.write(did, text);
  const everything = () => ann.page.locator('html').innerHTML();
  say('Hello Ann');
  await ann.see('Hello Ann');

  await ann.open('/app-lock');
  await toggle(ann);
  await type(ann, PIN + PIN);
  await ann.press('自动锁定');
  const atOnce = ann.page.getByRole('radio', { name: '立即锁定' });
  await atOnce.click();
  await atOnce.waitFor({ state: 'detached' });
  await ann.see('立即锁定');
  await ann.open('/');
  await ann.see('输入密码解锁');
  await type(ann, PIN);
  await ann.press('Hello Ann');

  await ann.turnToPage(false);
  say('Are you there?');
  const status = async () => (await ben.talk(did)).at(-1)?.status;
  await expect.poll(status).toBe('delivered');
  await ann.turnToPage(true);
  await ann.see('输入密码解锁');
  expect(await everything()).not.toMatch(/Hello Ann|Are you there/);
  // The app prevents going back, so `goBack` would wait for a navigation that never comes.
  ann.page.goBack().catch(() => {});
  await ann.see('输入密码解锁');
  await ann.reload();
  await ann.see('输入密码解锁');
  expect(await everything()).not.toMatch(/Hello Ann|Are you there/);
  await type(ann, '000000');
  await ann.see('密码错误');
  expect(await status()).toBe('delivered');
  await type(ann, PIN);
  await ann.see('Are you there?');

  await ann.open('/app-lock');
  await ann.see('输入密码解锁');
  await type(ann, PIN);
  await ann.press('修改应用锁密码');
  await type(ann, PIN);
  await ann.see('修改密码');
  await type(ann, '135791135791');
  await ann.see('已设置');
  await toggle(ann);
  await type(ann, '135791');
  await ann.see('Are you there?');
  await ann.reload();
  await ann.see('Are you there?');
});
