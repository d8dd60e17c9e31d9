import { expect } from 'vitest';
import { acctTag } from '@/services/push/account-tag';
import type { PushData } from '@/services/push/fcm-channel';
import { WAIT_MS } from '../../test/patience.ts';
import { test } from '../kit.ts';
import { join } from './person.ts';

const SLOW = { timeout: WAIT_MS };

test('a closed app notifies of every kind of chat, until the chat is opened', async ({
  network,
  startPhone,
}) => {
  const [ann, ben] = await join(startPhone, 'ann', 'ben');
  await ann.phone.setNickname('Ann');
  const walks = await ann.phone.makeGroup('Walks', [ben.did]);
  const masks = await ann.phone.makePrivateGroup('Masks');
  await ben.phone.joinGroup(await ann.phone.inviteTo(masks));
  await expect.poll(() => network.state.pushBinds.list(), SLOW).toHaveLength(2);
  const shown = () => expect.poll(() => ben.phone.notifications(), SLOW);
  await ben.phone.stop();

  // One starts the process, the others find it running.
  await ann.phone.write(masks, 'Guess who');
  await ben.phone.startHidden();
  await shown().toEqual({ titles: ['Kelbo'], badge: 1 });
  await ann.phone.write(walks, 'Hello all');
  await shown().toEqual({ titles: ['Kelbo', 'Walks'], badge: 2 });
  await ann.phone.write(ben.did, 'Hello');
  await shown().toEqual({ titles: ['Ann', 'Kelbo', 'Walks'], badge: 3 });
  await expect.poll(async () => (await ann.phone.talk(ben.did))[0]?.status, SLOW).toBe('delivered');

  await ben.phone.stop();
  await ben.phone.start();
  await ben.phone.open(masks);
  await shown().toEqual({ titles: ['Ann', 'Walks'], badge: 2 });
  await ben.phone.open(walks);
  await ben.phone.open(ann.did);
  await shown().toEqual({ titles: [], badge: 0 });
});

test('pushes that are damaged, repeated, late or for others show nothing', async ({
  network,
  startPhone,
}) => {
  const [cat, dan] = await join(startPhone, 'cat', 'dan');
  const pushes: PushData[] = [];
  network.overhearPushes((data) => void pushes.push(data));
  await dan.phone.stop();
  await cat.phone.write(dan.did, 'Hello');
  await dan.phone.startHidden();
  const shown = () => expect.poll(() => dan.phone.notifications(), SLOW);
  await shown().toMatchObject({ titles: [expect.any(String)], badge: 1 });

  const [push = {}] = pushes;
  const call = { ...push, kind: '2', ts: String(Date.now() - 61_000), ref: `${push.ref}` };
  const forged: PushData[] = [
    push,
    {},
    { ...push, kind: '9' },
    { ...push, ref: '' },
    { ...push, ref: 'no ref', acct: acctTag(cat.did) },
    call,
  ];
  for (const data of forged) network.forgePush(dan.did, data);
  const log = () => dan.phone.log();
  await expect.poll(log, SLOW).toContain('来电已过期');
  await expect.poll(log, SLOW).toContain('推送不属于本机任何已登录账户');
  expect(await dan.phone.notifications()).toMatchObject({ titles: [expect.any(String)], badge: 1 });
});
