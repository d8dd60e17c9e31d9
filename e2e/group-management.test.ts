import { expect } from 'vitest';
import { WAIT_MS } from '../test/patience.ts';
import { join, type Person } from './headless/person.ts';
import { test } from './kit.ts';

const SLOW = { timeout: WAIT_MS };

async function groupsOf({ phone }: Person) {
  await phone.sync();
  return phone.myGroups();
}

test('an owner keeps order in a group from a new phone, and all hear of it', async ({
  openPhone,
  startPhone,
}) => {
  const [owner, ben, cat, dan] = await join(startPhone, 'owner', 'ben', 'cat', 'dan');
  const group = await owner.phone.makeGroup('Walks', [ben.did, cat.did]);
  await owner.phone.describeGroup(group, { confirmJoin: true });
  await owner.phone.inviteTo(group);
  await dan.phone.applyToGroup(group, 1);
  await owner.phone.stop();

  const phone = await openPhone('owner');
  await phone.press('已有身份');
  await phone.signIn('使用 Google 账号登录', 'owner@example.com');
  await phone.press('Walks');
  await phone.press('群聊信息');

  await phone.press('加入请求');
  await phone.press('通过');
  await phone.see('没有入群请求');
  await phone.press('返回');

  await phone.press('编辑');
  await phone.press('群名称');
  await phone.write('群名称', 'Hikes');
  await phone.press('完成');
  await phone.press('设置群头像');
  const [dialog] = await Promise.all([
    phone.page.waitForEvent('filechooser'),
    phone.press('从相册中选择'),
  ]);
  await dialog.setFiles('src/assets/images/favicon.png');
  const heard = async () => (await dan.phone.talk(group)).map(({ text }) => text);
  await expect
    .poll(heard, SLOW)
    .toEqual(expect.arrayContaining(['群主把群名改为「Hikes」', '群主更新了群头像']));
  await phone.press('返回');

  await phone.press('4 名成员');
  const name = `${cat.did.slice(7, 10)}…${cat.did.slice(-3)}`;
  await phone.page.getByRole('button', { name }).click({ button: 'right' });
  await phone.press('移出群聊');
  await phone.press('移出群聊');
  await expect.poll(heard, SLOW).toContain(`群主移除了 ${name}`);
  await expect.poll(() => groupsOf(cat), SLOW).toEqual([]);
  await phone.press('完成');

  await phone.press('更多');
  await Promise.all([phone.see('群已解散'), phone.press('解散群组')]);
  await phone.see('还没有聊天');
  await expect.poll(() => groupsOf(ben), SLOW).toEqual([]);
});
