import { createHash } from 'node:crypto';
import { mkdtempSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished } from 'vitest';
import { pdf } from '@/components/file-preview/document-fixture';
import { bodyOf, canonicalDid } from '@/lib/did';
import { NOBODY } from '@/lib/received-values';
import { nodeFolder } from '@/platform/storage/node-folder';
import type { PushData } from '@/services/push/fcm-channel';
import { hexToB64 } from '@/services/store/bytes';
import type { LocalNetwork } from '../../localnet/network.ts';
import { WAIT_MS } from '../../test/patience.ts';
import * as headless from '../headless/person.ts';
import { test } from '../kit.ts';
import { buildBundles, type System } from './build-bundles.ts';
import { DOCUMENT, FILM, PICTURE, RECORDING } from './host.ts';
import { type SimulatedPhone, startSimulatedPhone } from './simulated-phone.ts';

/** Recognises warnings in the phone's log about code that doesn't work on phones. */
const FAULT =
  /uncaught|TypeError|is not a function|is not defined|not a constructor|Invalid key|not a valid|native (module|binary)/;

const SLOW = { timeout: WAIT_MS };

const PAGES = readdirSync('src/app', { recursive: true, encoding: 'utf8' })
  .filter((name) => name.endsWith('.tsx') && !name.endsWith('_layout.tsx'))
  .sort();

const SYSTEMS = ['android', 'ios'] as const;

const bundles = buildBundles();

test.for(SYSTEMS)('on %s two people sign up, write and call', async (system, { network }) => {
  const { start, faults } = phonesOn(network, system);
  const [ada, ben] = [start('ada'), start('ben')];
  await Promise.all([signUp(ada, 'Google'), signUp(ben, 'Apple')]);
  await takeName(ben, `benjamin${system}`);

  await ada.go('contact-add');
  await ada.write('搜索 DID / 用户名', 'benja');
  await ada.press(`@benjamin${system}`);
  await ada.press('完成');
  await ada.press('发消息');
  await send(ada, 'Shall we meet? 你好 😀');
  await ben.press('Shall we meet?');
  await ada.see('已读');
  await ben.choose('Shall we meet?', '👍');
  await ada.see('👍');

  await ada.press('语音通话');
  await ben.see('来电…');
  await ben.hearRing();
  await ben.press('接听');
  await ada.see('接通中...');
  await ada.press('挂断');
  // The chat of both shows the call once it is over.
  await ben.see('语音通话 · ');

  ada.stop();
  await send(ben, 'On Sunday');
  await start('ada').see('On Sunday');

  expect(faults()).toEqual([]);
});

test.for(SYSTEMS)('on %s media come and go', async (system, { network, startPhone }) => {
  const { start, faults } = phonesOn(network, system);
  const [fay] = await headless.join(startPhone, `fay-${system}`);
  const eve = start('eve');
  await signUp(eve, 'Google');
  await takeName(eve, `evelyn${system}`);
  const found = await fay.phone.find(`evelyn${system}`);
  const did = 'did' in found ? found.did : '';
  await fay.phone.setNickname('Fay');
  await eve.leave();
  await fay.phone.write(did, 'Where are you?');
  await eve.enterBy('Fay');
  await eve.press('Fay');

  await fay.phone.sendPictures(did, [PICTURE]);
  await eve.press('下载');
  await eve.see('图片');
  const film = { kind: 'video', mime: 'video/mp4', w: 60, h: 40, durationMs: 65_000 } as const;
  await fay.phone.sendRecording(did, FILM, film);
  await eve.press('下载');
  await eve.see('播放');
  await fay.phone.sendVoiceNote(did, 2000);
  await eve.press('播放 0:02');
  await eve.see('暂停');
  await fay.phone.sendFile(did, 'map.txt', Buffer.from(DOCUMENT));
  await eve.press('map');
  await eve.see('分享');
  await eve.press('关闭');
  await fay.phone.sendFile(did, 'plan.pdf', pdf('Plan'));
  await eve.press('plan');
  await eve.see('分享');
  await eve.press('关闭');

  /** The newest photo, video or file that Fay received can be opened, and has this content. */
  const expectAtFay = (content: Uint8Array | string) =>
    expect
      .poll(async () => {
        const { id = '' } = (await fay.phone.talk(did)).at(-1) ?? {};
        return fay.phone.fetchMedia(did, id).catch(() => []);
      }, SLOW)
      .toEqual([createHash('sha256').update(content).digest('hex')]);

  await eve.press('语音');
  await eve.seeTimer('[1-9]');
  await eve.press('发送语音');
  await expectAtFay(RECORDING);
  const filmTile = '31:23';
  for (const [tile, content] of [
    ['图片', PICTURE],
    [filmTile, FILM],
  ] as const) {
    await eve.press('附件');
    await eve.see(filmTile);
    await eve.press(tile);
    // The button for sending comes with this field. Without it, the word would be found in the
    // "已发送" of an earlier message.
    await eve.see('添加说明');
    await eve.press('发送');
    await expectAtFay(content);
  }
  await eve.press('附件');
  await eve.press('文件');
  await eve.press('从文件中选择');
  await expectAtFay(DOCUMENT);
  expect(faults()).toEqual([]);
});

test('on Android people meet in a group, and every page opens', async ({ network, startPhone }) => {
  const { start, faults } = phonesOn(network);
  const [cat] = await headless.join(startPhone, 'cat');
  const dan = start('dan');
  await signUp(dan, 'Google');
  await dan.go(`contact-confirm?did=${cat.did}`);
  await dan.write('备注名', 'Cat');
  await dan.press('完成');
  await dan.press('联系人');
  await dan.press('Cat');
  await dan.reach('chat/[id].tsx');

  await dan.go('group-new');
  await dan.press('Cat');
  await dan.press('下一步');
  await dan.write('群名称', 'Walks');
  await dan.press('创建');
  await send(dan, 'Who comes along?');
  const groupOnCat = async () => (await cat.phone.myGroups())[0]?.groupId ?? '';
  const heard = async () => (await cat.phone.talk(await groupOnCat())).map(({ text }) => text);
  await expect.poll(heard, SLOW).toContain('Who comes along?');
  const groupId = await groupOnCat();
  await cat.phone.write(groupId, 'I do!');
  await dan.see('I do!');

  // Finds Dan's DID, so that Cat can call him and invite him to a meeting. Otherwise the pages of
  // calls and meetings would close by themselves.
  const members = await cat.phone.groupMembers(groupId);
  const danDid = canonicalDid(members.find((did) => did !== cat.did) ?? '');
  await cat.phone.call(danDid);
  await dan.see('来电…');
  await dan.go('call/group');
  await dan.reach('call/group.tsx');
  await cat.phone.hangUp();
  await dan.see('I do!');
  await cat.phone.startMeeting(groupId);
  await cat.phone.inviteToMeeting(danDid);
  await dan.press('忽略');
  await dan.see('I do!');

  // Links don't lead to the pages that turn on the camera.
  await dan.go('contact-add');
  await dan.press('通过二维码添加');
  await dan.reach('contact-scan.tsx');
  await dan.go('devices');
  await dan.press('扫描二维码');
  await dan.reach('scan-camera.tsx');

  const opened = await dan.pages();
  const { id: chat = '' } = opened['chat/[id].tsx'] ?? {};
  const { id = '' } = opened['group/[id].tsx'] ?? {};
  // Parameters for all remaining pages. Each page reads only those that it knows.
  const known = { id, groupId, gid: groupId, ver: '1', convId: chat, did: cat.did, dids: cat.did };
  const parameters = new URLSearchParams({ ...known, add: '1' });
  for (const page of PAGES.filter((name) => !(name in opened))) {
    const address = page.replace(/^\(tabs\)\/|\.tsx$/g, '').replace('[id]', chat);
    await dan.go(`${address}?${parameters}`);
    await dan.reach(page);
  }
  expect(faults()).toEqual([]);
});

test('on Android a call rings, and ends when the app is swiped away', async ({
  network,
  startPhone,
}) => {
  const { start, faults } = phonesOn(network);
  const [uma] = await headless.join(startPhone, 'uma');
  const tom = start('tom');
  await signUp(tom, 'Google');
  await takeName(tom, 'thomas');
  const found = await uma.phone.find('thomas');
  const did = 'did' in found ? found.did : NOBODY;

  await uma.phone.call(did);
  const phase = async () => (await uma.phone.ownCall()).phase;
  await tom.see('来电…');
  await tom.hearRing();
  await tom.swipeAway();
  await expect.poll(phase, SLOW).toBe('idle');
  await tom.openAgain();
  await uma.phone.write(did, 'Call me');
  await tom.press('Call me');
  await tom.press('语音通话');
  await expect.poll(phase, SLOW).toBe('ringing');
  await tom.seeService('语音通话中');
  await tom.swipeAway();
  await expect.poll(phase, SLOW).toBe('idle');
  await tom.openAgain();
  await tom.see('已取消');
  expect(faults()).toEqual([]);
});

test('on Android a push wakes the closed app, which rings', async ({ network, startPhone }) => {
  const { start, faults } = phonesOn(network);
  const [ida] = await headless.join(startPhone, 'ida');
  const max = start('max');
  await signUp(max, 'Google');
  await takeName(max, 'maximilian');
  const found = await ida.phone.find('maximilian');
  const did = 'did' in found ? found.did : NOBODY;
  const owner = hexToB64(bodyOf(did));
  await expect.poll(() => network.state.pushTokens.list(owner), SLOW).toHaveLength(1);
  max.stop();

  const pushes: PushData[] = [];
  network.overhearPushes((data) => void pushes.push(data));
  await ida.phone.call(did);
  await expect.poll(() => pushes, SLOW).not.toHaveLength(0);
  const woken = start('max', pushes[0]);
  await woken.hearRing();
  await woken.enterBy('语音通话来电');
  await woken.openAgain();
  await woken.see('来电…');
  expect(faults()).toEqual([]);
});

test('on Android texts are translated without a server', async ({ network, startPhone }) => {
  const asked: string[] = [];
  network.watch('/v1/translate', (body) => asked.push(body));
  const { start, faults } = phonesOn(network);
  const [kim] = await headless.join(startPhone, 'kim');
  const lea = start('lea');
  await signUp(lea, 'Google');
  await takeName(lea, 'leandra');
  const found = await kim.phone.find('leandra');
  const did = 'did' in found ? found.did : '';

  await lea.go('translate-service');
  await lea.press('离线翻译');
  await lea.press('English');
  await lea.press('下载');
  await lea.see('可用');
  await lea.go('translate-chat');
  await lea.press('自动翻译发出的消息');
  await lea.press('发出的消息翻译为');
  await lea.press('English');
  await lea.press('返回');
  await lea.see('离线翻译语言包');
  await lea.press('返回');

  await kim.phone.write(did, 'Where do we meet?');
  await lea.press('Where do we meet?');
  await lea.choose('Where do we meet?', '翻译');
  await lea.see('Where do we meet? [en → zh]');
  await send(lea, '我们在车站见面');
  await lea.see('我们在车站见面 [zh → en]');
  expect(asked).toEqual([]);
  expect(faults()).toEqual([]);
});

function phonesOn({ config }: LocalNetwork, system: System = 'android') {
  const phones: SimulatedPhone[] = [];
  const folder = mkdtempSync(join(nodeFolder('phones'), `${system}-`));
  return {
    /** Starts a phone. A name that was used before restarts that phone. */
    start(name: string, push?: PushData): SimulatedPhone {
      const phone = startSimulatedPhone({
        push,
        ...{ system, bundle: bundles[system], config },
        ...{ name: `${name}-${system}`, folder: join(folder, name) },
      });
      phones.push(phone);
      onTestFinished(phone.stop);
      return phone;
    },
    faults: () => phones.flatMap(({ warnings }) => warnings).filter((line) => FAULT.test(line)),
  };
}

async function signUp(phone: SimulatedPhone, provider: string): Promise<void> {
  for (const button of ['创建身份', `使用 ${provider} 账号创建`, '开始聊天'])
    await phone.press(button);
  await phone.see('还没有聊天');
}

async function takeName(phone: SimulatedPhone, username: string): Promise<void> {
  await phone.go('profile');
  await phone.press('用户名');
  await phone.write('用户名', username);
  await phone.see('可用');
  await phone.press('确认');
  await phone.see(`@${username}`);
  await phone.press('返回');
}

async function send(phone: SimulatedPhone, text: string): Promise<void> {
  await phone.write('输入消息', text);
  await phone.press('发送');
}
