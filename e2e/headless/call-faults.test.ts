import { setTimeout as pause } from 'node:timers/promises';
import { expect } from 'vitest';
import { test } from '../kit.ts';
import { expectEnd, expectPhase, SLOW, startTalk } from './callers.ts';
import { join } from './person.ts';

test('a call outlives a control channel and a room that break for some seconds', async ({
  startPhone,
  network,
}) => {
  const [ann, ben] = await join(startPhone, 'ann', 'ben');
  await startTalk(ann, ben);
  for (const part of ['control channels', 'rooms'] as const) {
    const bringBack = await network.takeAway(part);
    await pause(4000);
    await bringBack();
    await pause(2000);
    await expectPhase('connected', ann, ben);
  }
  await ben.phone.hangUp();
  await expectEnd([ann, ben], 'answered');
});

test('a call ends when the media server stays away', async ({ startPhone, network }) => {
  const [ann, ben] = await join(startPhone, 'abe', 'bea');
  await startTalk(ann, ben);
  const bringBack = [await network.takeAway('rooms'), await network.takeAway('control channels')];
  await expectPhase('idle', ann, ben);
  for (const bring of bringBack) await bring();
  await expectEnd([ann, ben], 'answered');
});

test('a phone that dies during a call ends it when it starts again', async ({ startPhone }) => {
  const [ann, ben] = await join(startPhone, 'ada', 'bob');
  await startTalk(ann, ben);
  await ben.phone.stop();
  await ben.phone.start();
  await expectEnd([ann, ben], 'answered');

  await startTalk(ben, ann);
  await ben.phone.stop();
  await expectPhase('idle', ann);
  await ben.phone.start();
  await expectEnd([ann, ben], 'answered', 'answered');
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

test('without a media server there is no call', async ({ startPhone, network }) => {
  const [ann, ben] = await join(startPhone, 'ali', 'bud');
  const bringBack = await network.takeAway('control channels');
  await ann.phone.call(ben.did);
  await expect
    .poll(() => ann.phone.callRecords(ben.did), SLOW)
    .toMatchObject([{ result: 'failed' }]);
  expect(await ann.phone.ownCall()).toMatchObject({ phase: 'idle', lastError: 'sfu_unreachable' });
  await bringBack();
  await startTalk(ann, ben);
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
