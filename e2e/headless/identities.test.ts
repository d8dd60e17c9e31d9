import { expect } from 'vitest';
import { test } from '../kit.ts';
import { expectPhase, SLOW, startTalk } from './callers.ts';
import { join, talkOf, textsOf } from './person.ts';

const ANN = 'ann@example.com';
const PASSWORD = 'correct horse';

test.for(['google', 'apple', 'wallet'] as const)(
  'an identity made with %s comes back on new phones, also behind a password',
  async (method, { network, startPhone }) => {
    const old = await startPhone('old');
    const did = await old.create(method, ANN);
    await old.stop();
    await old.start();
    expect(await old.auth()).toMatchObject({ loggedIn: true, did, method });

    const second = await startPhone('second');
    expect(await second.recover(method, ANN)).toBe(did);
    expect(await second.auth()).toEqual(await old.auth());
    const paid = network.state.payments.list().filter(({ usedFor }) => usedFor);
    expect(paid).toHaveLength(method === 'wallet' ? 1 : 0);

    const session = await second.deviceSession();
    await second.signOut();
    expect(await second.deviceSession()).toBeNull();
    expect(await second.recover(method, ANN)).toBe(did);
    expect(await second.deviceSession()).toMatchObject({ deviceId: session?.deviceId });

    await old.setPassword('', PASSWORD);
    const [away, ...others] = network.config.THRESHOLD_NODES;
    const third = await startPhone('third', {
      THRESHOLD_NODES: [{ shareIndex: 1, ...away, baseUrl: 'http://127.0.0.1:9' }, ...others],
    });
    for (const wrong of ['', 'wrong horse']) {
      await expect(third.recover(method, ANN, wrong)).rejects.toThrow('需要两步验证密码');
    }
    expect(await third.recover(method, ANN, PASSWORD)).toBe(did);
    expect(await third.devices()).toHaveLength(3);
  },
);

test('a removed device signs itself out, and so do all once the identity is revoked', async ({
  startPhone,
}) => {
  const [phone, tablet, ben] = await Promise.all([
    startPhone('phone'),
    startPhone('tablet'),
    startPhone('ben'),
  ]);
  const did = await phone.create('google', 'eve@example.com');
  expect(await phone.setUsername('eve')).toEqual({ ok: true });
  await tablet.recover('google', 'eve@example.com');
  await ben.create('apple', 'ben@example.com');
  expect(await ben.find('eve')).toEqual({ did });

  const { signerPub = '' } = (await tablet.deviceSession()) ?? {};
  await phone.removeDevice(signerPub);
  // The notice arrives at once, and not only at the next regular check.
  await expect.poll(() => tablet.events).toEqual([{ notice: '设备已被移除' }]);
  expect(await tablet.auth()).toMatchObject({ loggedIn: false });
  expect(await tablet.deviceSession()).toBeNull();
  await phone.wake();
  expect(await phone.auth()).toMatchObject({ loggedIn: true, did });

  await tablet.recover('google', 'eve@example.com');
  await phone.revoke();
  await tablet.wake();
  expect(tablet.events.at(-1)).toEqual({ notice: '该账号已注销' });
  for (const device of [phone, tablet]) {
    expect(await device.auth()).toMatchObject({ loggedIn: false });
    expect(await device.deviceSession()).toBeNull();
  }
  expect(await tablet.recover('google', 'eve@example.com')).toBeNull();
  expect(await ben.find('eve')).toEqual({ error: 'not-found' });
  expect(await ben.prekeys(did)).toMatchObject({ devices: [] });
  // For a while nobody can take the username of a revoked identity.
  expect(await ben.setUsername('eve')).toEqual({ ok: false, reason: 'cooldown' });
});

test('texts and calls to a deactivated identity are refused at once, and its groups talk on', async ({
  startPhone,
}) => {
  const [ada, bert, cleo] = await join(startPhone, 'ada', 'bert', 'cleo');
  const walks = await ada.phone.makeGroup('Walks', [bert.did, cleo.did]);
  await ada.phone.write(bert.did, 'Hello');
  await expect.poll(() => textsOf(bert, ada), SLOW).toEqual(['Hello']);
  await bert.phone.revoke();

  await ada.phone.write(bert.did, 'Still there?');
  const last = async () => (await ada.phone.talk(bert.did)).at(-1);
  await expect.poll(last, SLOW).toMatchObject({ text: 'Still there?', status: 'failed' });
  await ada.phone.call(bert.did);
  const results = async () => (await ada.phone.callRecords(bert.did)).map(({ result }) => result);
  await expect.poll(results, SLOW).toEqual(['failed']);

  await ada.phone.write(walks, 'Who comes along?');
  const inGroup = async () => (await cleo.phone.talk(walks)).map(({ text }) => text);
  await expect.poll(inGroup, SLOW).toContain('Who comes along?');
  await ada.phone.removeFromGroup(walks, bert.did);
  await ada.phone.write(walks, 'Only the two of us');
  await expect.poll(inGroup, SLOW).toContain('Only the two of us');
});

test('who signs in again while signed in has another device, which texts and calls reach', async ({
  startPhone,
}) => {
  const [ann, ben] = await join(startPhone, 'andy', 'bela');
  const { deviceId } = (await ben.phone.deviceSession()) ?? {};
  await ben.phone.recover('google', 'bela@example.com');
  expect((await ben.phone.deviceSession())?.deviceId).not.toBe(deviceId);
  const names = async () => Object.keys(await ben.phone.kept()).join();
  await expect.poll(names).not.toContain(deviceId);

  await ann.phone.write(ben.did, 'Still there?');
  await expect.poll(() => textsOf(ben, ann), SLOW).toEqual(['Still there?']);
  await startTalk(ann, ben);
  await ben.phone.hangUp();
  await expectPhase('idle', ann, ben);
});

test('who signs in with an identity that rests on the phone gets what came for it meanwhile', async ({
  startPhone,
}) => {
  const [ann, ben] = await join(startPhone, 'anka', 'bodo');
  const { deviceId } = (await ann.phone.deviceSession()) ?? {};
  await ann.phone.create('apple', 'anka@example.org');
  await ben.phone.write(ann.did, 'Are you there?');
  await expect.poll(() => talkOf(ben, ann), SLOW).toHaveLength(1);

  await ann.phone.recover('google', 'anka@example.com');
  expect((await ann.phone.deviceSession())?.deviceId).toBe(deviceId);
  await expect.poll(() => textsOf(ann, ben), SLOW).toEqual(['Are you there?']);
});

test('a new phone that was set up from the old one asks for a sign-in, and then works', async ({
  startPhone,
}) => {
  const [ann, ben] = await join(startPhone, 'anja', 'bert');
  await ann.phone.write(ben.did, 'From the old phone');
  await expect.poll(() => textsOf(ben, ann), SLOW).toHaveLength(1);

  await ann.phone.stop();
  ann.phone.removeSecrets();
  await ann.phone.start();
  expect(await ann.phone.auth()).toMatchObject({ loggedIn: false });

  await ann.phone.recover('google', 'anja@example.com');
  await ben.phone.write(ann.did, 'Hello');
  await expect.poll(() => textsOf(ann, ben), SLOW).toEqual(['Hello']);
  await ann.phone.write(ben.did, 'From the new one');
  await expect.poll(() => textsOf(ben, ann), SLOW).toContain('From the new one');
});
