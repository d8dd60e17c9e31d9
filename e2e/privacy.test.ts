import { expect } from 'vitest';
import { WAIT_MS } from '../test/patience.ts';
import { join, type Person } from './headless/person.ts';
import { test } from './kit.ts';

const SLOW = { timeout: WAIT_MS };

test('the owner chooses who may write, call and see when they are online', async ({
  openPhone,
  startPhone,
}) => {
  const [eve, [ann, ben]] = await Promise.all([openPhone('eve'), join(startPhone, 'ann', 'ben')]);
  const did = await eve.signUp();
  const tick = (role: 'radio' | 'checkbox', name: string) =>
    eve.page.getByRole(role, { name }).filter({ visible: true }).click();
  const statuses = async ({ phone }: Person) =>
    (await phone.talk(did)).filter(({ fromMe }) => fromMe).map(({ status }) => status);
  const openTab = (name: string) => eve.page.getByRole('tab', { name }).click();

  await eve.open(`/contact-confirm?did=${ann.did}`);
  await eve.write('备注名', 'Ann');
  await eve.press('完成');
  await openTab('我的');
  await eve.press('隐私与安全');
  await eve.press('谁可以看我的在线状态');
  await tick('radio', '任何人');
  await expect.poll(() => ben.phone.presence(did), SLOW).toMatchObject({ visible: true });
  await eve.press('返回');

  for (const rule of ['谁可以给我发消息', '谁可以给我音视频', '谁可以看我的在线状态']) {
    await eve.press(rule);
    await tick('radio', '仅允许');
    await eve.press('选择允许的人');
    await tick('checkbox', 'Ann');
    await eve.press('完成');
    await eve.see('1 人');
    await eve.press('返回');
  }
  await eve.press('隐藏已读回执');
  await Promise.all([eve.see('已隐藏已读回执'), eve.page.getByRole('switch').click()]);

  await expect.poll(() => ben.phone.presence(did), SLOW).toMatchObject({ visible: false });
  const online = { visible: true, coarseSeen: 'online' };
  await expect.poll(() => ann.phone.presence(did), SLOW).toMatchObject(online);

  await ben.phone.write(did, 'Buy now');
  await expect.poll(() => statuses(ben), SLOW).toEqual(['sent']);
  await ann.phone.write(did, 'Hello Eve');
  await expect.poll(() => statuses(ann), SLOW).toEqual(['delivered']);
  await eve.press('返回');
  await eve.press('返回');
  await openTab('聊天');
  expect(await eve.page.getByText('Buy now').count()).toBe(0);
  await eve.press('Hello Eve');
  await eve.write('输入消息', 'Hello Ann');
  await eve.press('发送');
  await expect.poll(async () => (await ann.phone.talk(did)).length, SLOW).toBe(2);
  expect([await statuses(ann), await statuses(ben)]).toEqual([['delivered'], ['sent']]);

  await ann.phone.call(did);
  await eve.see(/来电/);
  await ann.phone.hangUp();
});

test('a two-step password is set and taken away', async ({ openPhone }) => {
  const fay = await openPhone('fay');
  await fay.signUp();
  await fay.page.getByRole('tab', { name: '我的' }).click();
  await fay.press('隐私与安全');
  await fay.press('两步验证');
  await fay.write('新密码（6位以上）', 'Secret12');
  await fay.write('确认密码', 'Secret12');
  await fay.write('密码提示（如：生日…）', 'The usual');
  await fay.signIn('创建密码', 'somebody.else@example.com');
  await fay.press('好');
  await fay.signIn('创建密码', 'fay@example.com');
  await fay.press('完成');

  await fay.press('两步验证 已开启');
  await fay.press('关闭两步验证');
  await fay.write('当前密码', 'Secret12');
  await fay.signIn('关闭两步验证', 'fay@example.com');
  await fay.press('两步验证 未开启');
});
