import { setTimeout as pause } from 'node:timers/promises';
import { expect } from 'vitest';
import { test } from '../kit.ts';
import { expectKnown } from './newcomers.ts';
import { join, joinAgain } from './person.ts';

const SLOW = { timeout: 60_000, interval: 500 };

test('the groups of an identity come to its other phones', async ({ startPhone }) => {
  const [ann, ben] = await join(startPhone, 'ann', 'ben');
  const own = await ann.phone.makeGroup('Walks', [ben.did]);
  const masks = await ann.phone.makePrivateGroup('Masks');
  const bens = await ben.phone.makeGroup('Boats');
  await ann.phone.joinGroup(await ben.phone.inviteTo(bens));

  const { phone: tablet } = await joinAgain(startPhone, 'ann');
  const groupsOn = async (phone: typeof tablet) =>
    (await phone.myGroups()).map(({ groupId, role }) => `${groupId} ${role}`).sort();
  const all = [`${own} owner`, `${masks} owner`, `${bens} member`].sort();
  await expect.poll(() => groupsOn(tablet), SLOW).toEqual(all);

  const later = await ben.phone.makeGroup('Trains');
  await ann.phone.joinGroup(await ben.phone.inviteTo(later));
  await expect.poll(() => groupsOn(tablet), SLOW).toEqual([...all, `${later} member`].sort());
  await ann.phone.leaveGroup(bens);
  await ben.phone.dissolveGroup(later);
  await tablet.stop();
  await tablet.start();
  await expect
    .poll(() => groupsOn(tablet), SLOW)
    .toEqual(all.filter((group) => !group.startsWith(bens)));
});

test('an own device that was off has all that was said in new groups, and keeps none that was left', async ({
  startPhone,
}) => {
  const [hal, ida] = await join(startPhone, 'hal', 'ida');
  const { phone: tablet } = await joinAgain(startPhone, 'hal');
  const old = await ida.phone.makeGroup('Old', [hal.did]);
  const textsOn = async (group: string) => (await tablet.talk(group)).map(({ text }) => text);
  await expect.poll(() => textsOn(old), SLOW).not.toEqual([]);
  await tablet.stop();

  const walks = await ida.phone.makeGroup('Walks', [hal.did]);
  const masks = await ida.phone.makePrivateGroup('Masks');
  await hal.phone.joinGroup(await ida.phone.inviteTo(masks));
  await expectKnown(ida.phone, masks, 1);
  for (const group of [walks, masks]) {
    await ida.phone.write(group, 'early');
    await hal.phone.received(group, 'early');
  }
  await tablet.start();
  for (const group of [walks, masks]) {
    await tablet.received(group, 'early');
    expect(await textsOn(group)).not.toContain('此设备从现在起显示群消息');
  }
  for (const group of [walks, masks]) {
    await hal.phone.leaveGroup(group);
    await expect.poll(() => textsOn(group), SLOW).toEqual([]);
  }
  expect(await textsOn(old)).not.toEqual([]);
});

test('an owner with a new phone can write in their groups, though nobody gives them a key', async ({
  startPhone,
}) => {
  const [fay, gus] = await join(startPhone, 'fay', 'gus');
  const walks = await fay.phone.makeGroup('Walks', [gus.did]);
  const masks = await fay.phone.makePrivateGroup('Masks');
  await gus.phone.joinGroup(await fay.phone.inviteTo(masks));
  for (const group of [walks, masks]) {
    await fay.phone.write(group, 'old phone');
    await gus.phone.received(group, 'old phone');
  }
  await fay.phone.stop();
  await gus.phone.stop();

  const { phone: tablet } = await joinAgain(startPhone, 'fay');
  for (const group of [walks, masks]) {
    const keys = async () => (await tablet.groupSecrets(group)).keys;
    await expect.poll(keys, SLOW).not.toEqual([]);
    await tablet.write(group, 'new phone');
  }
  await gus.phone.start();
  for (const group of [walks, masks]) await gus.phone.received(group, 'new phone');
});

test('a group whose making was interrupted works, or nobody sees it', async ({ startPhone }) => {
  const [dan, eve] = await join(startPhone, 'dan', 'eve');
  const idsOn = async ({ phone }: typeof dan) =>
    (await phone.myGroups()).map(({ groupId }) => groupId).sort();
  // Interrupts the making of a group at the phone's first write, then at the second and so on,
  // until three groups exist. How many attempts this takes varies, because the phone also writes
  // other things.
  for (let write = 1; (await idsOn(dan)).length < 3; write += 1) {
    await dan.phone.stopAtWrite(write);
    const made = dan.phone.makeGroup(`Ends at ${write}`, [eve.did]).catch(() => {});
    await Promise.race([dan.phone.ended, made.then(() => pause(1500))]);
    await dan.phone.stop();
    await dan.phone.start();
  }
  await expect
    .poll(async () => ({ dan: await idsOn(dan), eve: await idsOn(eve) }), SLOW)
    .toSatisfy(({ dan, eve }) => dan.join() === eve.join());
  // Each group must contain the notice of its creation. Without it, Dan's chat list would hide the
  // group.
  for (const groupId of await idsOn(dan)) {
    const linesOn = async ({ phone }: typeof dan) =>
      (await phone.talk(groupId)).map(({ text }) => text);
    await expect.poll(() => linesOn(dan), SLOW).toContain('群主创建了群聊');
    await expect.poll(() => linesOn(eve), SLOW).toContain('群主创建了群聊');
  }
});
