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

/** The host has somebody on the stage, and does something about one of those below. */
async function choose({ page }: Phone, member: Did, action: string): Promise<void> {
  const name = { name: shortDid(member) };
  await page.getByRole('button', name).filter({ visible: true }).last().click({ button: 'right' });
  await page.getByRole('menuitem', { name: action }).click();
}

test('a group meets, and all hear and see each other', async ({ openPhone, startPhone }) => {
  const [ann, ben, cat, dan] = await Promise.all([
    ...['ann', 'ben', 'cat'].map((name) => open(openPhone, name)),
    startPhone('dan'),
  ] as const);
  if (!ann || !ben || !cat) return;
  const danDid = await dan.create('google', 'dan@example.com');
  const group = await dan.makeGroup('Hikes', [ann.did, ben.did, cat.did]);

  await ann.phone.press('Hikes');
  await ann.phone.press('群聊信息');
  await ann.phone.press('音视频');
  await ann.phone.press('视频通话');
  await ann.phone.press('继续');
  await ann.phone.press('添加成员');
  for (const { phone, did } of [ben, cat]) {
    await ann.phone.press(`邀请 ${shortDid(did)}`);
    await phone.press('加入');
    await phone.press('继续');
  }
  await ann.phone.press('返回');
  const all = [ann, ben, cat];
  for (const { phone } of all) await phone.press('开启麦克风');
  for (const { media } of all) {
    await expect.poll(media.others, SLOW).toEqual({ heard: 2, seen: 2 });
  }

  await ann.phone.press(shortDid(ben.did));
  await choose(ann.phone, ben.did, '静音');
  await ben.phone.see('静音中');
  await expect.poll(ben.media.recording, SLOW).toEqual([]);
  await choose(ann.phone, cat.did, '移除');
  await cat.phone.see('你已被主持人移出会议');
  await expect.poll(cat.media.recording, SLOW).toEqual([]);

  await ann.phone.press('返回列表');
  await ann.phone.press('添加成员');
  await ann.phone.press(`邀请 ${shortDid(danDid)}`);
  await expect.poll(dan.invitedTo, SLOW).toBeDefined();
  expect(await dan.joinMeeting()).toBe(true);
  await ann.phone.press('返回');
  await ann.phone.see('3 人参与');

  await ann.phone.press('离开');
  await ben.phone.see('群会议已结束');
  await expect.poll(dan.meeting, SLOW).toMatchObject({ meetingId: '' });
  await expect.poll(async () => (await dan.talk(group)).at(-1)?.meeting?.kind, SLOW).toBe('ended');
  for (const { media } of all) await expect.poll(media.recording, SLOW).toEqual([]);
});
