import { expect } from 'vitest';
import { test } from '../kit.ts';
import { join, joinAgain, textsOf } from './person.ts';

const SECOND = 1000;
/** A picture of 3 by 2 pixels. */
const PHOTO = new Uint8Array(
  Buffer.from(
    'iVBORw0KGgoAAAANSUhEUgAAAAMAAAACCAIAAAASFvFNAAAAEElEQVR42mP438AAQQxwFgBf0gj7ZoGl2gAAAABJRU5ErkJggg==',
    'base64',
  ),
);

test('people find each other by name, and a new phone knows all that the old one knew', async ({
  startPhone,
}) => {
  async function join(name: string) {
    const phone = await startPhone(name);
    const did = await phone.create('google', `${name}@example.com`);
    expect(await phone.setUsername(name)).toEqual({ ok: true });
    return { ...phone, did };
  }
  const [ann, ben, cat] = await Promise.all([join('annie'), join('benny'), join('cathy')]);

  expect(await ann.search('be')).toMatchObject([{ did: ben.did, username: 'benny' }]);
  expect(await ann.find('@Benny')).toEqual({ did: ben.did });
  await ann.addContact(ben.did);
  await ben.addContact(ann.did, 'Annie');
  await ann.setRemark(ben.did, 'Benny from work');
  await ann.block(ben.did);
  await ann.unblock(ben.did);
  await ann.block(cat.did);

  await ann.setNickname('Ann B.');
  await ann.setPicture(PHOTO);
  expect(await ann.setPrivacy({ hideReadReceipt: true })).toBe(true);

  await ann.wake();

  const seen = await ben.peer(ann.did);
  expect(seen).toMatchObject({ nickname: 'Ann B.', username: 'annie' });
  expect(await ben.picture(seen.avatarRef)).toEqual(PHOTO);

  const fresh = await startPhone('fresh');
  expect(await fresh.recover('google', 'annie@example.com')).toBe(ann.did);
  await expect
    .poll(fresh.contacts)
    .toEqual(
      expect.arrayContaining([
        expect.objectContaining({ did: ben.did, state: 'single', remark: 'Benny from work' }),
        expect.objectContaining({ did: cat.did, state: 'blocked' }),
      ]),
    );
  expect(await fresh.profile()).toMatchObject({ nickname: 'Ann B.', username: 'annie' });
  await expect.poll(fresh.privacy).toMatchObject({ hideReadReceipt: true });
  // Ann changes a setting on her new phone, and her other one learns of it at once.
  await fresh.setPrivacy({ whoCanMsg: 'contacts' });
  await expect.poll(ann.privacy).toMatchObject({ whoCanMsg: 'contacts', hideReadReceipt: true });
  expect(await fresh.picture()).toEqual(PHOTO);
});

test('only contacts may write, also one that the other own phone has added', async ({
  startPhone,
}) => {
  const [dan, eve, flo] = await join(startPhone, 'dan', 'eve', 'flo');
  await dan.phone.setPrivacy({ whoCanMsg: 'contacts' });
  const second = await joinAgain(startPhone, 'dan');
  await second.phone.stop();
  await dan.phone.addContact(eve.did);
  await flo.phone.write(dan.did, 'Buy this!');
  await eve.phone.write(dan.did, 'Here I am');
  await dan.phone.received(eve.did, 'Here I am');

  await second.phone.start();
  await second.phone.received(eve.did, 'Here I am');
  await second.phone.sync();
  expect(await textsOf(second, flo)).toEqual([]);
});

test('what one phone has changed while the other slept comes to it afterwards', async ({
  network,
  startPhone,
}) => {
  const [gus, hal, ida] = await join(startPhone, 'gus', 'hal', 'ida');
  const { phone: tablet } = await joinAgain(startPhone, 'gus');
  await hal.phone.write(gus.did, 'hello');
  await tablet.received(hal.did, 'hello');

  const wakeUp = await tablet.freeze();
  // Restarts the relay, which breaks all connections. The frozen phone can't connect again, so it
  // misses what the relay delivers until it wakes up.
  const bringBack = await network.takeAway('relay');
  await bringBack();
  await hal.phone.write(gus.did, 'still there?');
  await gus.phone.received(hal.did, 'still there?');
  await gus.phone.setPrivacy({ whoCanMsg: 'contacts' });
  await gus.phone.addContact(ida.did);
  await gus.phone.block(hal.did);
  const masks = await gus.phone.makePrivateGroup('Masks');
  await ida.phone.write(gus.did, 'Here I am');
  await gus.phone.received(ida.did, 'Here I am');
  wakeUp();

  await tablet.received(ida.did, 'Here I am');
  const isOver = { timeout: 60_000 };
  const statesOn = async () => (await tablet.contacts()).map(({ did, state }) => [did, state]);
  await expect.poll(statesOn, isOver).toContainEqual([hal.did, 'blocked']);
  await expect
    .poll(async () => (await tablet.myGroups()).map(({ groupId }) => groupId), isOver)
    .toEqual([masks]);
});

test('a block hides what was written meanwhile, and nothing that comes after it', async ({
  startPhone,
}) => {
  const [jim, kay] = await join(startPhone, 'jim', 'kay');
  const { phone: tablet } = await joinAgain(startPhone, 'jim');
  await kay.phone.write(jim.did, 'before');
  for (const phone of [jim.phone, tablet]) await phone.received(kay.did, 'before');

  await tablet.stop();
  await jim.phone.block(kay.did);
  await expect.poll(jim.phone.contacts).toMatchObject([{ did: kay.did, state: 'blocked' }]);
  await jim.phone.wake();
  await kay.phone.write(jim.did, 'meanwhile');
  await expect.poll(() => jim.phone.log()).toContain('策略拒收');
  await jim.phone.unblock(kay.did);
  await jim.phone.wake();
  // Kay's clock is slow, so the text seems to come from the time of the block.
  await kay.phone.setClockAhead(-SECOND);
  await kay.phone.write(jim.did, 'after');

  await tablet.start();
  for (const phone of [jim.phone, tablet]) await phone.received(kay.did, 'after');
  expect(await textsOf(jim, kay)).toEqual(['before', 'after']);
});

test('what comes after the end of a block also comes to a phone that hears of it later', async ({
  network,
  startPhone,
}) => {
  const [lea, max] = await join(startPhone, 'lea', 'max');
  const { phone: tablet } = await joinAgain(startPhone, 'lea');
  await max.phone.write(lea.did, 'before');
  for (const phone of [lea.phone, tablet]) await phone.received(max.did, 'before');
  await lea.phone.block(max.did);
  await expect.poll(tablet.contacts).toMatchObject([{ did: max.did, state: 'blocked' }]);
  await max.phone.write(lea.did, 'meanwhile');
  for (const phone of [lea.phone, tablet]) {
    await expect.poll(() => phone.log()).toContain('策略拒收');
  }

  const allow = network.refuse('/v1/blocks/remove');
  await lea.phone.unblock(max.did);
  await max.phone.write(lea.did, 'after');
  await lea.phone.received(max.did, 'after');
  await expect.poll(async () => (await tablet.log()).split('策略拒收')).toHaveLength(3);
  allow();
  await lea.phone.wake();
  await tablet.received(max.did, 'after');
  expect(await textsOf(lea, max)).toEqual(['before', 'after']);
});

test('what somebody blocked writes is put away at once, and does not appear after the block', async ({
  network,
  startPhone,
}) => {
  const [ned, oda] = await join(startPhone, 'ned', 'oda');
  await oda.phone.write(ned.did, 'before');
  await ned.phone.received(oda.did, 'before');
  await ned.phone.block(oda.did);
  // The text must not wait for the list of blocked people, or the user could end the block meanwhile.
  const answer = network.refuse('/v1/blocks/list');
  await oda.phone.write(ned.did, 'meanwhile');
  await expect.poll(() => ned.phone.log()).toContain('策略拒收');
  await ned.phone.unblock(oda.did);
  answer();
  await ned.phone.wake();
  await ned.phone.sync();
  await oda.phone.write(ned.did, 'after');
  await ned.phone.received(oda.did, 'after');
  expect(await textsOf(ned, oda)).toEqual(['before', 'after']);
});

test('what comes after the end of a block also comes to the phone that began it, and missed its end', async ({
  network,
  startPhone,
}) => {
  const [pia, rob] = await join(startPhone, 'pia', 'rob');
  const { phone: tablet } = await joinAgain(startPhone, 'pia');
  await rob.phone.write(pia.did, 'before');
  for (const phone of [pia.phone, tablet]) await phone.received(rob.did, 'before');
  await tablet.block(rob.did);
  await expect.poll(pia.phone.contacts).toMatchObject([{ did: rob.did, state: 'blocked' }]);

  const bringBack = network.lose('all');
  const isTold = new Promise<void>((resolve) => void network.overhear(() => resolve()));
  await pia.phone.unblock(rob.did);
  await isTold;
  bringBack();
  await rob.phone.write(pia.did, 'after');
  await tablet.received(rob.did, 'after');
});
