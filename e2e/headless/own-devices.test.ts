import { expect, vi } from 'vitest';
import { test } from '../kit.ts';
import { expectPhase, SLOW, startTalk } from './callers.ts';
import { expectKnown } from './newcomers.ts';
import { join, joinAgain, type Person } from './person.ts';

const KIB = 1024;

/**
 * Lists who wrote what in a chat. A file's text contains its address, and a call's text its result,
 * so comparing the lines also compares files and calls.
 */
const linesOf = async ({ phone }: Person, chat: string) =>
  (await phone.talk(chat))
    .filter(({ system }) => !system)
    .map(({ fromMe, text }) => ({ fromMe, text }));

test('a second device sees groups, media and calls as the first does', async ({ startPhone }) => {
  const [ann, ben] = await join(startPhone, 'ann', 'ben');
  const walks = await ben.phone.makeGroup('Walks', [ann.did]);
  const masks = await ann.phone.makePrivateGroup('Masks');
  await ben.phone.joinGroup(await ann.phone.inviteTo(masks));
  await expectKnown(ann.phone, masks, 1);

  const second = await joinAgain(startPhone, 'ben');
  const groups = async () => (await second.phone.myGroups()).map(({ groupId }) => groupId);
  await expect.poll(groups, SLOW).toEqual(expect.arrayContaining([walks, masks]));

  const expectAlike = (chat: string, length: number) =>
    vi.waitFor(async () => {
      const lines = await linesOf(second, chat);
      expect(lines).toHaveLength(length);
      expect(lines).toEqual(await linesOf(ben, chat));
    }, SLOW);
  const content = [await ann.phone.digestOfFile('map.pdf', KIB)];
  for (const chat of [ann.did, walks, masks]) {
    await ben.phone.sendFile(chat, 'map.pdf', KIB);
    await expectAlike(chat, 1);
    await ann.phone.sendFile(chat === ann.did ? ben.did : chat, 'map.pdf', KIB);
    await expectAlike(chat, 2);
    for (const { id, system } of await second.phone.talk(chat)) {
      if (!system) expect(await second.phone.fetchMedia(chat, id)).toEqual(content);
    }
  }

  await startTalk(ann, ben);
  await ben.phone.hangUp();
  await expectPhase('idle', ann, ben, second);
  await expectAlike(ann.did, 3);
  // Ben's second device takes no part in this call, but its chat has to show the call, too.
  await ben.phone.call(ann.did, 'video');
  await expectPhase('ringing', ann);
  await ann.phone.decline();
  await expectPhase('idle', ann, ben);
  await expectAlike(ann.did, 4);
});

test('what only a lost phone could read never counts as read', async ({ startPhone }) => {
  const [liv, max] = await join(startPhone, 'liv', 'max');
  await liv.phone.write(max.did, 'hello');
  await max.phone.received(liv.did, 'hello');
  const statuses = async () => (await liv.phone.talk(max.did)).map(({ status }) => status);
  await expect.poll(statuses).toEqual(['delivered']);
  await max.phone.stop();
  await liv.phone.write(max.did, 'where are you?');
  await expect.poll(statuses).toEqual(['delivered', 'sent']);

  const found = await joinAgain(startPhone, 'max');
  await liv.phone.write(max.did, 'a new phone?');
  await found.phone.received(liv.did, 'a new phone?');
  await found.phone.open(liv.did);
  await expect.poll(statuses).toEqual(['delivered', 'sent', 'read']);
});
