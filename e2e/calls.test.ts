import { setTimeout as pause } from 'node:timers/promises';
import { expect } from 'vitest';
import { REDIAL_REFILL_MS } from '@/services/call/view/redial-throttle';
import type { Phone } from './browser-phone.ts';
import { expectPhase, SLOW } from './headless/callers.ts';
import { join } from './headless/person.ts';
import { test } from './kit.ts';
import { watchMedia } from './media-watch.ts';

const TALKING = /^00:\d\d$/;

const allow = ({ page }: Phone) => page.context().grantPermissions(['camera', 'microphone']);

async function grows(read: () => Promise<number>): Promise<void> {
  const before = await read();
  await expect.poll(read).toBeGreaterThan(before);
}

/**
 * Takes the phone's network away until the call notices, and so asks its server in vain. Returns when
 * the network is back and the call tries to go on.
 */
async function loseNetwork({ page }: Phone): Promise<void> {
  const isNoticed = page.waitForEvent('requestfailed', (request) => request.method() === 'HEAD');
  await page.context().setOffline(true);
  await isNoticed;
  const returns = page.waitForEvent('websocket', (socket) => socket.url().includes('/rtc'));
  await page.context().setOffline(false);
  await returns;
}

test('two people call each other, hear and see each other, and go on chatting', async ({
  openPhone,
}) => {
  const [ann, ben] = await Promise.all([openPhone('ann'), openPhone('ben')]);
  const [, did] = await Promise.all([ann.signUp(), ben.signUp()]);
  await Promise.all([allow(ann), allow(ben)]);
  const [annMedia, benMedia] = await Promise.all([watchMedia(ann.page), watchMedia(ben.page)]);

  await ann.press('新建聊天');
  await ann.press('新建联系人');
  await ann.write('搜索 DID / 用户名', did);
  await ann.press(did.slice(-3));
  await ann.press('完成');
  await ann.press('发消息');

  await ann.press('语音通话');
  await ben.press('接听');
  await Promise.all([ann.see(TALKING), ben.see(TALKING)]);
  await Promise.all(
    [annMedia, benMedia].map(({ received }) => grows(async () => (await received()).sound)),
  );

  await loseNetwork(ben);
  await ben.press('开启摄像头');
  await grows(async () => (await annMedia.received()).pictures);
  await ben.press('关闭摄像头');
  await expect.poll(benMedia.recording).toEqual(['audio']);

  await ann.press('缩小通话窗口');
  await ann.write('输入消息', 'Look at this');
  await ann.press('发送');
  await ann.press('返回通话');
  await ann.press('挂断');
  await ann.see('通话时长');
  await ben.press('通话时长');
  await ben.see('Look at this');
  for (const { recording } of [annMedia, benMedia]) await expect.poll(recording).toEqual([]);

  await ben.press('视频通话');
  await ann.press('接听');
  for (const { received } of [annMedia, benMedia]) {
    await grows(async () => (await received()).sound);
    await grows(async () => (await received()).pictures);
  }
  // Ann is asked whether to leave the page, and stays. So the call goes on.
  const question = ann.page.waitForEvent('dialog');
  await ann.page.evaluate(() => {
    window.onbeforeunload = (event) => event.preventDefault();
    setTimeout(() => location.assign('about:blank'));
  });
  await (await question).dismiss();
  await ann.page.evaluate(() => {
    window.onbeforeunload = null;
  });
  await grows(async () => (await benMedia.received()).sound);

  // Ann leaves the page. The call waits for people who lose their connection, but not for those who
  // leave.
  await ann.page.goto('about:blank');
  await expect.poll(benMedia.recording).toEqual([]);
});

test('whoever calls in vain learns why', async ({ openPhone, startPhone }) => {
  const cat = await openPhone('cat');
  const [did, [dan]] = await Promise.all([cat.signUp(), join(startPhone, 'dan')]);
  await dan.phone.write(did, 'Call me');
  await cat.press('Call me');
  // The name must be exact, because the records of earlier calls are buttons too, which call back.
  const call = () => cat.page.getByRole('button', { name: '语音通话', exact: true }).click();

  // The browser refuses all permissions that aren't granted here, so the microphone is refused too.
  await cat.page.context().grantPermissions(['notifications']);
  await call();
  await cat.see('开启麦克风');
  await cat.press('知道了');

  await allow(cat);
  await call();
  await expectPhase('ringing', dan);
  await Promise.all([cat.see('已拒接'), dan.phone.decline()]);
  await cat.see('对方已拒绝');

  await call();
  await expectPhase('ringing', dan);
  await cat.press('挂断');
  await cat.see('已取消');
  await expect.poll(() => dan.phone.callRecords(did), SLOW).toHaveLength(2);

  await dan.phone.setPrivacy({ whoCanCall: 'allowlist' });
  // On a quick machine, the app would refuse a third call so soon after the first.
  await pause(REDIAL_REFILL_MS);
  await call();
  await cat.see('无人接听');
  await expect.poll(() => dan.phone.callRecords(did), SLOW).toHaveLength(2);
});

test('a call comes before whatever is open, and takes nothing away', async ({
  openPhone,
  startPhone,
}) => {
  const eve = await openPhone('eve');
  const [did, [fay]] = await Promise.all([eve.signUp(), join(startPhone, 'fay')]);
  await allow(eve);
  const picture = await eve.page.screenshot();
  // The name must be exact, because the record of a declined call is a button too, which calls
  // back.
  const button = (name: string) => eve.page.getByRole('button', { name, exact: true });
  const viewer = eve.page.locator('[aria-modal="true"]');

  await fay.phone.setNickname('Fay');
  await fay.phone.sendPictures(did, [picture]);
  await eve.press('Fay');
  await eve.press('下载');
  await eve.press('图片');
  await viewer.locator('img').first().waitFor();
  await fay.phone.call(did);
  await button('拒接').click();
  await viewer.locator('img').first().waitFor();
  await viewer.getByRole('button', { name: '返回' }).click();
  await viewer.waitFor({ state: 'detached' });

  const timer = eve.page.getByRole('timer');
  await button('语音').click();
  await timer.filter({ hasText: /[1-9]/ }).waitFor();
  await fay.phone.call(did, 'video');
  await button('拒接').click();
  await eve.press('发送语音');
  const voiceNotes = async () =>
    (await fay.phone.talk(did)).filter(({ text }) => text.includes('voice')).length;
  await expect.poll(voiceNotes, SLOW).toBe(1);

  // From here on, Eve answers a call while she records a voice note and looks at a file. The
  // recording must survive the call, but can't be sent during it.
  await fay.phone.sendFile(did, 'Notes.txt', Buffer.from('North is up'));
  // The button is pressed until it works. Right after a voice note was sent, a press counts as the
  // second half of a double click and is ignored.
  const record = async () => {
    await button('语音')
      .click({ timeout: 1000 })
      .catch(() => 'gone, as it records');
    return timer.isVisible();
  };
  await expect.poll(record, SLOW).toBe(true);
  await timer.filter({ hasText: /[1-9]/ }).waitFor();
  await eve.press('Notes.txt');
  await viewer.getByRole('button', { name: '分享' }).waitFor();
  await fay.phone.call(did);
  await button('接听').click();
  await expectPhase('connected', fay);
  await eve.press('缩小通话窗口');
  await viewer.getByRole('button', { name: '关闭' }).click();
  await eve.press('发送语音');
  await eve.press('返回通话');
  await eve.see(TALKING);
  await eve.press('挂断');
  await eve.see('通话时长');
  await eve.press('发送语音');
  await expect.poll(voiceNotes, SLOW).toBe(2);
});
