import { expect } from 'vitest';
import type { Did } from '@/lib/did';
import { acctTag } from '@/services/push/account-tag';
import type { PushData } from '@/services/push/fcm-channel';
import type { LocalNetwork } from '../../localnet/network.ts';
import { WAIT_MS } from '../../test/patience.ts';
import { test } from '../kit.ts';
import { join } from './person.ts';

const SLOW = { timeout: WAIT_MS };

/** Collects the pushes that are sent to a person from now on. */
function pushesFor(network: LocalNetwork, did: Did): PushData[] {
  const pushes: PushData[] = [];
  network.overhearPushes((data) => {
    if (data.acct === acctTag(did)) pushes.push(data);
  });
  return pushes;
}

test('a push says that there is something, for whom and from whom, and no more', async ({
  network,
  startPhone,
}) => {
  const [ann, ben] = await join(startPhone, 'ann', 'ben');
  await ann.phone.setNickname('Ann');
  const pushes = pushesFor(network, ben.did);
  const next = () => expect.poll(() => pushes.shift(), SLOW);
  const hostPushes = pushesFor(network, ann.did);
  const walks = await ann.phone.makeGroup('Walks', [ben.did]);
  const masks = await ann.phone.makePrivateGroup('Masks');
  await ben.phone.joinGroup(await ann.phone.inviteTo(masks));
  await expect.poll(() => network.state.pushBinds.list(), SLOW).toHaveLength(2);
  // A new member asks for the group's keys. That must not send a push.
  expect(hostPushes).toEqual([]);
  await ben.phone.stop();
  pushes.length = 0;

  const common = {
    v: '1',
    acct: acctTag(ben.did),
    ts: expect.any(String),
    ref: expect.any(String),
  };
  const sender = { s: ann.did.slice(7), sn: 'Ann' };
  await ann.phone.write(ben.did, 'Hello');
  await next().toEqual({ ...common, ...sender, kind: '1' });
  await ann.phone.write(walks, 'Hello all');
  await next().toEqual({ ...common, ...sender, kind: '1', gn: 'Walks' });
  await ann.phone.write(masks, 'Guess who');
  await next().toEqual({ ...common, kind: '1' });
  await ann.phone.call(ben.did, 'video');
  await next().toEqual({ ...common, ...sender, kind: '3' });
});

test('no push comes for what somebody does not want to hear', async ({ network, startPhone }) => {
  const [cat, dan, eve] = await join(startPhone, 'cat', 'dan', 'eve');
  const pushes = pushesFor(network, dan.did);
  const heardFrom = async (...texts: string[]) => {
    for (const text of texts) await cat.phone.write(dan.did, text);
    await expect
      .poll(async () => (await dan.phone.talk(cat.did)).at(-1), SLOW)
      .toMatchObject({
        text: texts.at(-1),
      });
    return pushes.splice(0).length;
  };
  expect(await heardFrom('one', 'two')).toBe(2);

  await dan.phone.setNotifyPrefs({
    categories: { dm: false, group: true, call: true, system: true },
  });
  expect(await heardFrom('three')).toBe(0);
  await dan.phone.setNotifyPrefs({
    categories: { dm: true, group: true, call: true, system: true },
  });
  expect(await heardFrom('four')).toBe(1);
  await dan.phone.mute(cat.did);
  await expect.poll(() => network.state.preferences.list(), SLOW).toMatchObject([{ muted: true }]);
  expect(await heardFrom('five')).toBe(0);

  await dan.phone.block(eve.did);
  await eve.phone.write(dan.did, 'Hey');
  await expect.poll(async () => (await eve.phone.talk(dan.did))[0]?.status, SLOW).toBe('sent');
  expect(pushes).toEqual([]);
});

test('a message notifies once, although it can only be fetched long after its push', async ({
  network,
  startPhone,
}) => {
  const [ida, jim, kay] = await join(startPhone, 'ida', 'jim', 'kay');
  await kay.phone.setNotifyPrefs({ categories: { group: false } });
  await Promise.all([jim.phone.stop(), kay.phone.stop()]);
  const allow = network.refuse('/v1/messages');
  for (const { did, phone } of [jim, kay]) {
    await ida.phone.write(did, 'Hello');
    await phone.startHidden();
    await expect.poll(phone.log, SLOW).toContain('push_sync_done');
  }
  allow();
  for (const { phone } of [jim, kay]) {
    await phone.sync();
    await phone.received(ida.did, 'Hello');
    const once = { titles: [expect.any(String)], badge: 1 };
    await expect.poll(phone.notifications, SLOW).toEqual(once);
    await phone.openApp();
    await phone.open(ida.did);
    await expect.poll(phone.notifications, SLOW).toEqual({ titles: [], badge: 0 });
  }
});

test('the first text of a new group notifies, although the group only becomes known later', async ({
  network,
  startPhone,
}) => {
  const [lea, max] = await join(startPhone, 'lea', 'max');
  await max.phone.stop();
  const walks = await lea.phone.makeGroup('Walks', [max.did]);
  await lea.phone.write(walks, 'Hello all');
  await expect.poll(async () => (await lea.phone.talk(walks)).at(-1)?.status, SLOW).toBe('sent');
  // Max doesn't fetch Lea's message with the group's key, because the store doesn't name her yet.
  const endLie = network.lie('/v1/relations/stranger', () => ({ strangerList: [] }));
  await max.phone.startHidden();
  await expect.poll(max.phone.log, SLOW).toContain('push_sync_done');
  endLie();
  await max.phone.sync();
  await max.phone.received(walks, 'Hello all');
  const once = { titles: ['Walks'], badge: 1 };
  await expect.poll(max.phone.notifications, SLOW).toEqual(once);
});

test('whoever signs out hears nothing more there, and can only do so while the store answers', async ({
  network,
  startPhone,
}) => {
  const [fay, gus] = await join(startPhone, 'fay', 'gus');
  const pushes = pushesFor(network, gus.did);
  await expect.poll(() => network.state.pushTokens.list(), SLOW).not.toHaveLength(0);

  const allow = network.refuse('/v1/push/token/put');
  expect(await gus.phone.signOut()).toEqual({ kind: 'push-unbind-failed' });
  expect(await gus.phone.auth()).toMatchObject({ loggedIn: true, did: gus.did });
  allow();
  await fay.phone.write(gus.did, 'Still there?');
  await expect.poll(() => pushes, SLOW).toHaveLength(1);

  await gus.phone.signOut();
  await fay.phone.write(gus.did, 'And now?');
  await expect.poll(async () => (await fay.phone.talk(gus.did))[1]?.status, SLOW).toBe('sent');
  expect(pushes).toHaveLength(1);
});
