import { expect } from 'vitest';
import { frameContactCard } from '@/services/chat/codecs/cards';
import { parseMention } from '@/services/chat/codecs/mentions';
import { ownTextOf } from '@/services/chat/codecs/own-text';
import { frameReply } from '@/services/chat/codecs/reply';
import { rowId } from '@/services/chat/messages/chat-fixture';
import { WAIT_MS } from '../test/patience.ts';
import type { Phone } from './browser-phone.ts';
import { test } from './kit.ts';

const SLOW = { timeout: WAIT_MS };

/** Turns on translation of all sent and received messages. Starts and ends at the chat list. */
async function translateAll({ page, press }: Phone, asksFirst: boolean): Promise<void> {
  const seen = { visible: true } as const;
  const turnOn = (name: string) => page.getByRole('switch', { name }).click();
  await page.getByRole('tab', { name: '我的' }).click();
  await press('语言');
  await press('聊天自动翻译');
  await turnOn('自动翻译收到的消息');
  await turnOn('自动翻译发出的消息');
  await press('发出的消息翻译为');
  await page.getByRole('radio', { name: 'Deutsch' }).filter(seen).click();
  if (asksFirst) {
    await press('发送确认');
    await press('是');
    await page.getByRole('button', { name: /发送确认.*是/ }).waitFor();
  }
  await press('返回');
  await press('返回');
  await page.getByRole('tab', { name: '聊天' }).click();
}

test('people read and write in their own languages, and servers get texts alone', async ({
  network,
  openPhone,
  startPhone,
}) => {
  const asked: string[] = [];
  network.watch('/v1/translate', (body) => asked.push(body));
  const [ann, ben] = await Promise.all([openPhone('ann'), startPhone('ben')]);
  const [annDid, benDid] = await Promise.all([
    ann.signUp(),
    ben.create('google', 'ben@example.com'),
  ]);
  const say = (text: string) => ben.write(annDid, text);

  say('Where do we meet?');
  await ann.press('Where do we meet?');
  await ann.choose('Where do we meet?', '翻译');
  await ann.see('我们在哪里见面？');
  await ann.see('译自英语');

  await ann.press('返回');
  await translateAll(ann, true);
  await ann.press('Where do we meet?');
  const quote = { id: rowId('none'), sender: 'Ben', digest: 'A secret' };
  say(frameReply('Good morning', quote));
  await ann.see('早上好');
  say(frameContactCard({ did: benDid, name: 'Somebody else' }));
  await ben.sendAlbum(annDid, [['one.jpg', 1000]], 'A picture of us');
  say('Thank you very much: kelbo://pgroup/0#1.secret');
  await ann.see('非常感谢 kelbo://pgroup/0#1.secret');
  const last = (await ben.talk(annDid)).findLast(({ text }) => text.startsWith('Thank'));
  ben.edit(annDid, last?.id ?? '', 'See you tomorrow');
  await ann.see('明天见');
  expect(await ann.page.getByText('非常感谢').count()).toBe(0);

  await ann.write('输入消息', '早上好');
  await ann.press('翻译');
  await ann.page.getByRole('textbox', { name: '译文' }).waitFor();
  await ann.press('发送');
  const heard = async () => (await ben.talk(annDid)).map(({ text }) => text);
  await expect.poll(heard, SLOW).toContain('Guten Morgen');

  const texts = asked.map((body) => JSON.parse(body).body.text);
  expect(new Set(texts)).toEqual(
    new Set([
      'Where do we meet?',
      'Good morning',
      'Thank you very much: {1}',
      'See you tomorrow',
      '早上好',
    ]),
  );
});

test('in a group a text is translated on its way, or stays until it can be', async ({
  network,
  openPhone,
  startPhone,
}) => {
  const [cat, dan] = await Promise.all([openPhone('cat'), startPhone('dan')]);
  const [catDid] = await Promise.all([cat.signUp(), dan.create('google', 'dan@example.com')]);
  await dan.setNickname('Dan');
  await translateAll(cat, false);
  const group = await dan.makeGroup('Sunday hikes', [catDid]);
  dan.write(group, 'Good morning');
  await cat.press('Sunday hikes');
  await cat.see('早上好');

  const field = cat.page.getByRole('textbox', { name: '输入消息' });
  await field.pressSequentially('非常感谢 @');
  await cat.page.getByRole('button', { name: 'Dan' }).last().click();
  await cat.press('发送');
  const heard = async () => (await dan.talk(group)).map(({ text }) => ownTextOf(text));
  await expect.poll(heard, SLOW).toContain('[zh-Hans → de] 非常感谢 @Dan');
  const thanks = (await dan.talk(group)).find(({ text }) => text.includes('非常感谢'));
  expect(parseMention(thanks?.text ?? '')?.mentions).toHaveLength(1);

  network.refuse('/v1/translate');
  await cat.write('输入消息', '明天见');
  await cat.press('发送');
  await cat.see('翻译失败');
  await cat.see('明天见');
  expect(await heard()).not.toContain('明天见');
});
