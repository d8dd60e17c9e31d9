import { expect } from 'vitest';
import { didHex } from '@/lib/did';
import { hexToB64 } from '@/services/store/bytes';
import { allows } from '../../localnet/servers/privacy.ts';
import { test } from '../kit.ts';
import { expectEnd, expectPhase, SLOW, startTalk } from './callers.ts';
import { join, type Person } from './person.ts';

test('two people talk, and both have the same call in their chat', async ({ startPhone }) => {
  const [ann, ben] = await join(startPhone, 'ann', 'ben');
  await ann.phone.call(ben.did, 'video');
  await expectPhase('ringing', ben);
  await ben.phone.answer();
  await expectPhase('connected', ann, ben);
  for (const { phone } of [ann, ben]) {
    await expect.poll(phone.callDevices).toMatchObject({ micOn: true, cameraOn: true });
  }

  await ann.phone.hangUp();
  await expectEnd([ann, ben], 'answered');
  const durations = async () => {
    const records = [
      ...(await ann.phone.callRecords(ben.did)),
      ...(await ben.phone.callRecords(ann.did)),
    ];
    return new Set(records.map(({ durationMs }) => durationMs)).size;
  };
  // At first each phone shows the duration that it has measured itself. When the server's has
  // arrived, both show the same.
  await expect.poll(durations).toBe(1);
});

test('a call is declined', async ({ startPhone }) => {
  const [ann, ben] = await join(startPhone, 'al', 'bo');
  await ann.phone.call(ben.did);
  await expectPhase('ringing', ben);
  await ben.phone.decline();
  await expectEnd([ann, ben], 'rejected');
});

test('both call each other at once', async ({ startPhone, network }) => {
  const people = await join(startPhone, 'amy', 'bob');
  const [ann, ben] = people;
  const before = network.meetings().length;
  await Promise.all([ann.phone.call(ben.did), ben.phone.call(ann.did)]);

  // Declines the peer's call if it rings, and returns how all calls ended. Usually it doesn't ring,
  // because a phone that is busy with its own call refuses it.
  const results = async ({ phone }: Person, peer: Person) => {
    if ((await phone.ownCall()).phase === 'ringing') await phone.decline();
    return (await phone.callRecords(peer.did)).map(({ result }) => result).sort();
  };
  await expect
    .poll(async () => {
      const [own, other] = [await results(ann, ben), await results(ben, ann)];
      const calls = network.meetings().length - before;
      return calls > 0 && own.length === calls && own.join() === other.join();
    }, SLOW)
    .toBe(true);
  await expectEnd(people, ...(await results(ann, ben)));
});

test('a third person calls while two talk', async ({ startPhone }) => {
  const [ann, ben, cem] = await join(startPhone, 'ada', 'bea', 'cem');
  await startTalk(ann, ben);
  await cem.phone.call(ben.did);
  await expect.poll(() => cem.phone.callRecords(ben.did)).toMatchObject([{ result: 'busy' }]);
  await expectPhase('connected', ann, ben);
  await ben.phone.hangUp();
  await expectEnd([ann, ben], 'answered');
  await expectEnd([ben, cem], 'busy');
});

test('of the two devices of the callee one answers', async ({ startPhone }) => {
  const [ann, ben] = await join(startPhone, 'ali', 'bud');
  const tablet = { did: ben.did, phone: await startPhone('tablet') };
  await ben.phone.letIn(await tablet.phone.showCode());
  await expect.poll(tablet.phone.auth).toMatchObject({ loggedIn: true });

  await ann.phone.call(ben.did);
  await expectPhase('ringing', ben, tablet);
  await tablet.phone.answer();
  await expectPhase('connected', ann, tablet);
  await expectPhase('idle', ben);
  await ann.phone.hangUp();
  await expectEnd([ann, tablet], 'answered');
  // In the end all devices show the same record.
  await expectEnd([ann, ben], 'answered');
});

test('the caller gives up while the callee accepts', async ({ startPhone }) => {
  const [ann, ben] = await join(startPhone, 'art', 'bel');
  await ann.phone.call(ben.did);
  await expectPhase('ringing', ben);
  await Promise.all([ann.phone.hangUp(), ben.phone.answer()]);
  await expectPhase('idle', ann, ben);
  // How the call ended on each phone. Both must show the same, and never "answered", because nobody
  // could talk yet.
  const ends = async () => {
    const [[one], [other]] = await Promise.all([
      ann.phone.callRecords(ben.did),
      ben.phone.callRecords(ann.did),
    ]);
    return `${one?.result}, ${other?.result}`;
  };
  await expect.poll(ends, SLOW).toMatch(/^(canceled, canceled|failed, failed)$/);
});

test('an invitation that comes after the caller has given up does not ring', async ({
  startPhone,
}) => {
  const [ann, ben] = await join(startPhone, 'abe', 'bix');
  await ben.phone.stop();
  await ann.phone.call(ben.did);
  await expect.poll(ann.phone.log).toContain('signal sent');
  await ann.phone.hangUp();
  await ben.phone.start();
  await expectEnd([ann, ben], 'canceled');
  expect(ben.phone.log()).not.toContain('→ ringing');
});

test('an invitation that comes again and again rings once', async ({ startPhone }) => {
  const [ann, ben, spy] = await join(startPhone, 'ava', 'ben2', 'spy');
  await spy.phone.overhear(ben.did);
  await ann.phone.call(ben.did);
  await expectPhase('ringing', ben);
  const [invite = new Uint8Array()] = await spy.phone.heard(1);
  await spy.phone.publish(ben.did, invite);
  await ben.phone.receivePush(invite);
  await ben.phone.answer();
  await expectPhase('connected', ann, ben);
  await spy.phone.publish(ben.did, invite);
  await ann.phone.hangUp();
  await spy.phone.publish(ben.did, invite);
  await expectEnd([ann, ben], 'answered');
  expect(ben.phone.log().split('→ ringing')).toHaveLength(2);
});

test('a phone whose clock is ten minutes off calls and is called', async ({ startPhone }) => {
  const [ann, ben] = await join(startPhone, 'ana', 'bat');
  await ben.phone.setClockAhead(10 * 60_000);
  await startTalk(ann, ben);
  await ben.phone.hangUp();
  await expectEnd([ann, ben], 'answered');
  await startTalk(ben, ann);
  await ben.phone.hangUp();
  await expectEnd([ann, ben], 'answered', 'answered');
});

test('who may not call neither rings nor leaves a record', async ({ startPhone, network }) => {
  const [ann, ben, cem] = await join(startPhone, 'aga', 'bix2', 'cis');
  const mayCall = ({ did }: Person) =>
    allows(network.state, hexToB64(didHex(ben.did)), 'whoCanCall', hexToB64(didHex(did)));
  await ben.phone.addContact(cem.did);
  await ben.phone.setPrivacy({ whoCanCall: 'contacts' });
  await ben.phone.block(cem.did);
  await expect.poll(() => mayCall(ann) || mayCall(cem)).toBe(false);

  for (const caller of [ann, cem]) {
    await caller.phone.call(ben.did);
    await expect
      .poll(() => caller.phone.callRecords(ben.did))
      .toMatchObject([{ result: 'missed' }]);
    await expectPhase('idle', caller);
    expect(await ben.phone.callRecords(caller.did)).toEqual([]);
  }
  expect(ben.phone.log()).not.toContain('→ ringing');
});
