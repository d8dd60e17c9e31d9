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
