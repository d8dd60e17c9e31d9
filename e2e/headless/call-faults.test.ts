import { setTimeout as pause } from 'node:timers/promises';
import { expect } from 'vitest';
import { test } from '../kit.ts';
import { expectEnd, expectPhase, SLOW, startTalk } from './callers.ts';
import { join, type Person } from './person.ts';

test('a call outlives a control channel and a room that break for some seconds', async ({
  startPhone,
  network,
}) => {
  const [ann, ben] = await join(startPhone, 'ann', 'ben');
  await startTalk(ann, ben);
  for (const part of ['control channels', 'rooms'] as const) {
    const bringBack = await network.takeAway(part);
    await pause(3000);
    await bringBack();
    await pause(1000);
    await expectPhase('connected', ann, ben);
  }
  await ben.phone.hangUp();
  await expectEnd([ann, ben], 'answered');
});

test('people can call and answer while their room is away for some seconds', async ({
  startPhone,
  network,
}) => {
  const [ann, ben] = await join(startPhone, 'alf', 'bay');
  const duringOutage = async (act: () => Promise<unknown>) => {
    const bringBack = await network.takeAway('rooms');
    await act();
    await pause(6000);
    await bringBack();
  };
  await duringOutage(() => ann.phone.call(ben.did));
  await expectPhase('ringing', ben);
  await duringOutage(ben.phone.answer);
  await expectPhase('connected', ann, ben);

  await ann.phone.hangUp();
  await expectEnd([ann, ben], 'answered');
});

test('a media server that stays away ends calls, and begins none', async ({
  startPhone,
  network,
}) => {
  const [ann, ben, cem] = await join(startPhone, 'abe', 'bea', 'cid');
  await startTalk(ann, ben);
  const bringBack = [await network.takeAway('rooms'), await network.takeAway('control channels')];
  await cem.phone.call(ben.did);
  await expectPhase('idle', ann, ben);
  await expect
    .poll(() => cem.phone.callRecords(ben.did), SLOW)
    .toMatchObject([{ result: 'failed' }]);
  expect(await cem.phone.ownCall()).toMatchObject({ phase: 'idle', lastError: 'sfu_unreachable' });

  for (const bring of bringBack) await bring();
  await expectEnd([ann, ben], 'answered');
  await startTalk(cem, ann);
});

test('a call that is declined without a connection is over once it is back', async ({
  startPhone,
  network,
}) => {
  const [ann, ben] = await join(startPhone, 'ali', 'bud');
  await ann.phone.call(ben.did);
  await expectPhase('ringing', ben);
  const parts = ['relay', 'servers', 'control channels'] as const;
  const bringBack = await Promise.all(parts.map(network.takeAway));
  const declined = ben.phone.decline();
  await expectPhase('idle', ben);
  await Promise.all(bringBack.map((bring) => bring()));
  await declined;
  await expectEnd([ann, ben], 'rejected');
});

test('a call without any sound does not count as answered', async ({ startPhone }) => {
  const [ann, ben, cem] = await join(startPhone, 'ace', 'bee', 'cee');
  await ben.phone.breakMicrophone(8000);
  const connect = async (caller: Person, callee: Person) => {
    await caller.phone.call(callee.did);
    await expectPhase('ringing', callee);
    await callee.phone.answer();
    await expectPhase('connecting', caller, callee);
  };
  await connect(ann, ben);
  await expectEnd([ann, ben], 'failed');
  await connect(ben, cem);
  await expectEnd([ben, cem], 'failed');

  await connect(ann, ben);
  await ann.phone.hangUp();
  const results = async ({ phone }: Person, { did }: Person) =>
    (await phone.callRecords(did)).map(({ result }) => result);
  // In the end both phones show the same result. Which one depends on which phone first tells the
  // other how the call ended.
  await expect
    .poll(async () => `${await results(ann, ben)} ${await results(ben, ann)}`, SLOW)
    .toMatch(/^failed,(canceled|failed) failed,\1$/);
});

test('a phone that dies during a call ends it, whether it starts again or not', async ({
  startPhone,
}) => {
  const [ann, ben, cem, dan] = await join(startPhone, 'ada', 'bob', 'cem', 'dan');
  const people = [
    [ann, ben],
    [cem, dan],
  ] as const;
  await Promise.all(people.map((pair) => startTalk(...pair)));
  await Promise.all([ben.phone.stop(), cem.phone.stop()]);
  await ben.phone.start();
  await expectEnd([ann, ben], 'answered');

  await expectPhase('idle', dan);
  await cem.phone.start();
  await expectEnd([cem, dan], 'answered');
});

test('a phone that starts anew while it rings rings on', async ({ startPhone }) => {
  const [ann, ben] = await join(startPhone, 'ava', 'bao');
  await ann.phone.call(ben.did);
  await expectPhase('ringing', ben);
  await ben.phone.stop();
  await ben.phone.start();
  await expectPhase('ringing', ben);
  await ben.phone.answer();
  await expectPhase('connected', ann, ben);
  await ann.phone.hangUp();
  await expectEnd([ann, ben], 'answered');
});

test('a phone that dies while it rings misses the call', async ({ startPhone }) => {
  const [ann, ben] = await join(startPhone, 'amy', 'bix');
  await ann.phone.call(ben.did);
  await expectPhase('ringing', ben);
  await ben.phone.stop();
  await ann.phone.hangUp();
  await ben.phone.start();
  await expectEnd([ann, ben], 'canceled');
});

test('a call ends with the identity that it belongs to', async ({ startPhone }) => {
  const [ann, ben] = await join(startPhone, 'art', 'bel');
  const second = await ann.phone.create('google', 'art2@example.com');
  await ann.phone.switchIdentity(ann.did);
  await startTalk(ann, ben);
  await ann.phone.switchIdentity(second);
  await expectPhase('idle', ann, ben);
  expect(await ann.phone.isInRoom()).toBe(false);
  expect(await ann.phone.callRecords(ben.did)).toEqual([]);
  await ann.phone.switchIdentity(ann.did);
  await expectEnd([ann, ben], 'answered');
});
