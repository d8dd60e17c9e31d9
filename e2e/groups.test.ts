import { expect } from 'vitest';
import { feedCamera } from '../test/feed-camera.ts';
import { WAIT_MS } from '../test/patience.ts';
import type { Phone } from './browser-phone.ts';
import { test } from './kit.ts';

const SLOW = { timeout: WAIT_MS };

async function send(phone: Phone, text: string): Promise<void> {
  await phone.write('输入消息', text);
  await phone.press('发送');
}

/** Shows the code on one phone's screen to the other phone's camera. */
async function scanFrom(shown: Phone, scanning: Phone): Promise<void> {
  const picture = (await shown.page.screenshot()).toString('base64');
  await scanning.open('/contact-add');
  await scanning.page.evaluate(feedCamera, `data:image/png;base64,${picture}`);
  await scanning.press('通过二维码添加');
}

test('a group is made, found by its code, and talks', async ({ openPhone, startPhone }) => {
  const [ann, cat, ben] = await Promise.all([
    openPhone('ann'),
    openPhone('cat'),
    startPhone('ben'),
  ]);
  await Promise.all([ann.signUp(), cat.signUp(), ben.create('google', 'ben@example.com')]);
  await ben.setUsername('benjamin');

  await ann.press('新建聊天');
  await ann.press('新建联系人');
  await ann.write('搜索 DID / 用户名', 'benja');
  await ann.press('@benjamin');
  await ann.press('完成');
  await ann.see('发消息');
  await ann.open('/');
  await ann.press('新建聊天');
  await ann.press('新建群组');
  await ann.page.getByRole('checkbox', { name: 'benjamin' }).click();
  await ann.press('下一步');
  await ann.see('将创建群聊，含你共 2 名成员');
  await ann.write('群名称', 'Sunday hikes');
  await ann.press('创建');
  await ann.see('群主创建了群聊');
  await expect.poll(() => ben.myGroups(), SLOW).toHaveLength(1);

  await ann.press('群聊信息');
  await ann.press('邀请链接');
  await ann.press('链接有效期');
  await ann.press('7天');
  await ann.press('返回');
  await ann.see(/^\d\d\/\d\d \d\d:\d\d$/);
  await scanFrom(ann, cat);
  await cat.press('加入群聊');
  await cat.see('你加入了群聊');
  await send(cat, 'Where do we meet?');

  await ann.press('返回');
  await ann.press('返回');
  await ann.see('Where do we meet?');
  await ann.page.getByRole('textbox', { name: '输入消息' }).pressSequentially('Ask @');
  await ann.press('benjamin');
  await ann.press('发送');
  await cat.see(/Ask.*@benjamin/);
  const [group] = await ben.myGroups();
  const heard = async () => (await ben.talk(group?.groupId ?? '')).map(({ text }) => text);
  await expect.poll(heard, SLOW).toContainEqual(expect.stringContaining('Ask'));
});
