import { expect } from 'vitest';
import { type Did, shortDid } from '@/lib/did';
import type { Phone } from './browser-phone.ts';
import { SLOW } from './headless/callers.ts';
import { test } from './kit.ts';
import { watchMedia } from './media-watch.ts';

async function open(openPhone: (name: string) => Promise<Phone>, name: string) {
  const phone = await openPhone(name);
  const did = await phone.signUp();
  await phone.page.context().grantPermissions(['camera', 'microphone']);
  return { phone, did, media: await watchMedia(phone.page) };
}

/** Opens the host's menu for a member by their small picture, and presses an entry. */
async function choose({ page }: Phone, member: Did, action: string): Promise<void> {
  const name = { name: shortDid(member) };
  await page.getByRole('button', name).filter({ visible: true }).last().click({ button: 'right' });
  await page.getByRole('menuitem', { name: action }).click();
}

test('a group meets, and its members hear and see each other', async ({
  openPhone,
  startPhone,
}) => {
  const [ann, ben, cat] = await Promise.all([
    open(openPhone, 'ann'),
    open(openPhone, 'ben'),
    startPhone('cat'),
  ]);
  const catDid = await cat.create('google', 'cat@example.com');
  const group = await cat.makeGroup('Hikes', [ann.did, ben.did]);
  await cat.write(group, 'Let us talk');

  await ann.phone.press('Hikes');
  await ann.phone.press('群聊信息');
  await ann.phone.press('音视频');
  await ann.phone.press('视频通话');
  await ann.phone.press('继续');
  await ann.phone.press('添加成员');
  await ann.phone.press(`邀请 ${shortDid(ben.did)}`);
  await ann.phone.press(`邀请 ${shortDid(catDid)}`);
  await ben.phone.press('加入');
  await ben.phone.press('继续');
  await expect.poll(cat.invitedTo, SLOW).toBeDefined();
  expect(await cat.joinMeeting()).toBe(true);
  await ann.phone.press('返回');
  await ann.phone.see('3 人参与');
  for (const { phone } of [ann, ben]) await phone.press('开启麦克风');
  // Cat's phone has no sound and no camera, so it is left out.
  for (const { media } of [ann, ben]) {
    await expect.poll(media.others, SLOW).toEqual({ heard: 1, seen: 1 });
  }

  await ann.phone.press(shortDid(ben.did));
  await choose(ann.phone, ben.did, '静音');
  await ben.phone.see('静音中');
  await expect.poll(ben.media.recording, SLOW).toEqual([]);
  await choose(ann.phone, catDid, '移除');
  await expect.poll(cat.whyMeetingEnded, SLOW).toBe('你已被主持人移出会议');

  await ann.phone.press('返回列表');
  await ann.phone.press('离开');
  await ben.phone.see('群会议已结束');
  await expect.poll(async () => (await cat.talk(group)).at(-1)?.meeting?.kind, SLOW).toBe('ended');
  await expect.poll(ann.media.recording, SLOW).toEqual([]);
});
