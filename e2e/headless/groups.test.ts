import { bytesToHex } from '@noble/hashes/utils.js';
import { expect } from 'vitest';
import { WAIT_MS } from '../../test/patience.ts';
import { test } from '../kit.ts';
import { join } from './person.ts';

const SLOW = { timeout: WAIT_MS };

test('people come into groups of both kinds, and go again', async ({ startPhone }) => {
  const [ann, ben, cat] = await join(startPhone, 'ann', 'ben', 'cat');
  const walks = await ann.phone.makeGroup('Walks', [ben.did]);
  const invite = await ann.phone.inviteTo(walks);
  expect(await cat.phone.joinGroup(invite)).toBe(walks);
  const all = [ann.did, ben.did, cat.did].sort();
  expect((await ann.phone.groupMembers(walks)).sort()).toEqual(all);
  await cat.phone.leaveGroup(walks);
  expect(await ann.phone.groupMembers(walks)).toHaveLength(2);

  await ann.phone.describeGroup(walks, { name: 'Hikes', confirmJoin: true });
  await cat.phone.applyToGroup(walks, 1);
  expect(await ann.phone.groupApplications(walks)).toMatchObject([{ applicantDid: cat.did }]);
  await ann.phone.letIntoGroup(walks, cat.did);
  expect((await ann.phone.groupMembers(walks)).sort()).toEqual(all);

  const masks = await ann.phone.makePrivateGroup('Masks');
  const link = await ann.phone.inviteTo(masks);
  await ben.phone.joinGroup(link);
  await cat.phone.joinGroup(link);
  await expect.poll(() => ann.phone.shownCount(masks), SLOW).toBe(3);
  expect(await ben.phone.groupMembers(masks)).toHaveLength(3);
  await cat.phone.leaveGroup(masks);
  expect(await ben.phone.groupMembers(masks)).toHaveLength(2);
  expect((await cat.phone.myGroups()).map(({ groupId }) => groupId)).not.toContain(masks);
  await ann.phone.dissolveGroup(masks);
  await expect(cat.phone.joinGroup(link)).rejects.toMatchObject({ code: 'ERR_GROUP_DISSOLVED' });
});

test('what an owner did without the relay reaches the group later', async ({
  network,
  startPhone,
}) => {
  const [dan, eve, fay] = await join(startPhone, 'dan', 'eve', 'fay');
  const group = await dan.phone.makeGroup('Trains', [eve.did, fay.did]);
  const linesOnEve = async () => (await eve.phone.talk(group)).map(({ text }) => text);
  await expect.poll(linesOnEve, SLOW).toEqual(['群主创建了群聊']);

  const bringBack = await network.takeAway('relay');
  await dan.phone.removeFromGroup(group, fay.did);
  await dan.phone.stop();
  await bringBack();
  await dan.phone.start();
  await expect
    .poll(linesOnEve, SLOW)
    .toEqual(['群主创建了群聊', expect.stringMatching('^群主移除了 ')]);
});

test('what somebody writes who does not know yet that they are muted does not count as sent', async ({
  network,
  startPhone,
}) => {
  const [gus, hal] = await join(startPhone, 'gus', 'hal');
  const school = await gus.phone.makeGroup('School', [hal.did]);
  const club = await gus.phone.makeGroup('Club', [hal.did]);
  await expect.poll(() => hal.phone.myGroups(), SLOW).toHaveLength(2);
  const statusIn = async (group: string) => (await hal.phone.talk(group)).at(-1)?.status;
  // Hal writes to both groups, so that his phone has certainly saved their chats before it is
  // stopped.
  for (const group of [school, club]) {
    await hal.phone.write(group, 'we are here');
    await expect.poll(() => statusIn(group), SLOW).toBe('sent');
  }
  await hal.phone.stop();
  const until = Date.now() + 3_600_000;
  await gus.phone.muteGroup(school, until);
  await gus.phone.muteInGroup(club, hal.did, until);
  const bringBack = [await network.takeAway('relay'), await network.takeAway('servers')];
  await hal.phone.start();
  for (const group of [school, club]) await hal.phone.write(group, 'we come later');
  for (const bring of bringBack) await bring();
  await expect.poll(() => statusIn(school), SLOW).toBe('failed');
  await expect.poll(() => statusIn(club), SLOW).toBe('failed');

  // Hal may write again, but his phone doesn't know this yet and has to ask the store.
  await gus.phone.muteGroup(school, 0);
  await gus.phone.muteInGroup(club, hal.did, 0);
  for (const group of [school, club]) await hal.phone.write(group, 'we are back');
  await expect.poll(() => statusIn(school), SLOW).toBe('sent');
  await expect.poll(() => statusIn(club), SLOW).toBe('sent');
});

test('nobody who was muted or removed a moment ago sees a tick', async ({ startPhone }) => {
  const [ida, jon] = await join(startPhone, 'ida', 'jon');
  /** Jon writes a text. Returns its status once it was sent or has failed. */
  async function write(group: string, text: string) {
    await jon.phone.write(group, text);
    const last = async () => (await jon.phone.talk(group)).findLast(({ fromMe }) => fromMe);
    await expect.poll(last, SLOW).not.toMatchObject({ status: 'sending' });
    return (await last())?.status;
  }

  const until = Date.now() + 3_600_000;
  for (const end of [
    (group: string) => ida.phone.muteGroup(group, until),
    (group: string) => ida.phone.muteInGroup(group, jon.did, until),
    (group: string) => ida.phone.removeFromGroup(group, jon.did),
  ]) {
    const choir = await ida.phone.makeGroup('Choir', [jon.did]);
    const groups = async () => (await jon.phone.myGroups()).map(({ groupId }) => groupId);
    await expect.poll(groups, SLOW).toContain(choir);
    expect(await write(choir, 'hello')).toBe('sent');
    await end(choir);
    expect(await write(choir, 'can you hear me?')).toBe('failed');
  }

  const masks = await ida.phone.makePrivateGroup('Masks');
  await jon.phone.joinGroup(await ida.phone.inviteTo(masks));
  const { identity } = await jon.phone.groupSecrets(masks);
  expect(await write(masks, 'hello')).toBe('sent');
  await ida.phone.removeFromGroup(masks, bytesToHex(identity?.sign.publicKey ?? new Uint8Array()));
  expect(await write(masks, 'can you hear me?')).toBe('failed');
  // No server tells Jon of his removal. His phone asks the group's store about it when it gets a
  // text whose key it lacks.
  await ida.phone.write(masks, 'we are alone');
  const groups = async () => (await jon.phone.myGroups()).map(({ groupId }) => groupId);
  await expect.poll(groups, SLOW).not.toContain(masks);
  expect(await write(masks, 'is anybody here?')).toBe('failed');

  const ball = await ida.phone.makePrivateGroup('Ball');
  await jon.phone.joinGroup(await ida.phone.inviteTo(ball));
  expect(await write(ball, 'hello')).toBe('sent');
  await ida.phone.dissolveGroup(ball);
  expect(await write(ball, 'is it over?')).toBe('failed');
});

test('a text that waits for the key of a private group fails once its author is removed', async ({
  network,
  startPhone,
}) => {
  const [ned, ola] = await join(startPhone, 'ned', 'ola');
  const masks = await ned.phone.makePrivateGroup('Masks');
  const link = await ned.phone.inviteTo(masks);
  // Without the relay, nobody can give Ola the key.
  const bringBack = await network.takeAway('relay');
  await ola.phone.joinGroup(link);
  await ola.phone.write(masks, 'hello?');
  const { identity } = await ola.phone.groupSecrets(masks);
  const member = bytesToHex(identity?.sign.publicKey ?? new Uint8Array());
  await expect(ned.phone.removeFromGroup(masks, member)).rejects.toMatchObject({
    code: 'ERR_GROUP_KEY_OWED',
  });
  await bringBack();
  const text = async () => (await ola.phone.talk(masks)).findLast(({ fromMe }) => fromMe);
  await expect.poll(text, SLOW).toMatchObject({ status: 'failed' });
});

test('whoever hears of a mute too late keeps nothing that it has stopped', async ({
  startPhone,
}) => {
  const [kay, leo, mia] = await join(startPhone, 'kay', 'leo', 'mia');
  const choir = await kay.phone.makeGroup('Choir', [leo.did, mia.did]);
  const groups = async () => (await leo.phone.myGroups()).map(({ groupId }) => groupId);
  await expect.poll(groups, SLOW).toContain(choir);
  const outcome = async () =>
    (await leo.phone.talk(choir)).findLast(({ fromMe }) => fromMe)?.status;
  await leo.phone.write(choir, 'la la');
  await expect.poll(outcome, SLOW).toBe('sent');
  await kay.phone.muteGroup(choir, Date.now() + 3_600_000);
  await leo.phone.write(choir, 'and so on');
  await expect.poll(outcome, SLOW).toBe('failed');

  // Kay had muted the group before Leo wrote his second text. Mia's phone has usually received that
  // text, and has to hide it.
  const seen = async () => {
    await mia.phone.glanceAtGroup(choir);
    return (await mia.phone.talk(choir)).map(({ text }) => text);
  };
  await expect.poll(seen, SLOW).toEqual(['群主创建了群聊', 'la la']);
});
