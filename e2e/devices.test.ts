import { expect } from 'vitest';
import { feedCamera } from '../test/feed-camera.ts';
import { keptInBrowser } from './browser-traces.ts';
import { test } from './kit.ts';

const ADA = 'ada@example.com';

test('a phone lets a new one in by its code, sends it away again, and ends the identity', async ({
  openPhone,
}) => {
  const phone = await openPhone('phone');
  await phone.press('创建身份');
  await phone.signIn('使用 Google 账号创建', ADA);
  const did = (await phone.page.getByText(/^[0-9a-f]{32}$/).textContent()) ?? '';
  await phone.press('开始聊天');

  const tablet = await openPhone('tablet');
  await tablet.press('已有身份');
  await tablet.press('Kelbo 登录');
  const code = tablet.page.getByRole('img', { name: '登录设备扫码' });
  const picture = (await code.screenshot()).toString('base64');

  await phone.open('/devices');
  await phone.page.context().grantPermissions(['camera']);
  await phone.page.evaluate(feedCamera, `data:image/png;base64,${picture}`);
  await phone.press('扫描二维码');
  await phone.see('新设备登录 DID');
  await phone.signIn('确认', ADA);
  await phone.see('新设备将自动登录并同步会话。');
  await phone.press('完成');
  await tablet.see('还没有聊天');

  await phone.see('已登录设备 · 2/10');
  await phone.press('移除');
  await phone.signIn('移除设备', ADA);
  const notice = phone.page.getByText('该设备已从你的账户移除。');
  await notice.waitFor();
  // The browser's Back button closes the notice, but not the page below it.
  phone.page.goBack().catch(() => {});
  await notice.waitFor({ state: 'detached' });
  await phone.see('已登录设备 · 1/10');
  await tablet.see('此设备已从你的账户移除');

  /** The places in the browser's storage that contain one of these texts, such as the DID. */
  const placesOf = async (traces: readonly string[]) =>
    Object.entries(await phone.page.evaluate(keptInBrowser))
      .filter((entry) => traces.some((trace) => entry.some((text) => text.includes(trace))))
      .map(([place]) => place);
  const [, device = ''] = /spk\.lastrotate\.v1\.(\w+)/.exec(`${await placesOf([''])}`) ?? [];
  const traces = [did, device, ADA];
  for (const trace of traces) expect(await placesOf([trace])).not.toEqual([]);

  await phone.open('/accounts');
  await phone.press('注销 DID');
  await phone.write('请输入：注销', '注销');
  await phone.signIn('注销', ADA);
  await phone.see('DID 已注销');
  await expect.poll(() => placesOf(traces)).toEqual([]);
});
