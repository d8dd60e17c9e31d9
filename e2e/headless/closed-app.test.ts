import { expect } from 'vitest';
import { bodyOf } from '@/lib/did';
import { directSessionId } from '@/services/account/conv-prefs/conv-session-id';
import { acctTag } from '@/services/push/account-tag';
import type { PushData } from '@/services/push/fcm-channel';
import { hexToB64 } from '@/services/store/bytes';
import { WAIT_MS } from '../../test/patience.ts';
import { test } from '../kit.ts';
import { expectKnown } from './newcomers.ts';
import { join, joinAgain, textsOf } from './person.ts';

const SLOW = { timeout: WAIT_MS };

/** Returns how the store names a person in its list of push tokens. */
const tokenOwner = (did: string): string => hexToB64(bodyOf(did));

test('a closed app notifies of every kind of chat, until the chat is opened', async ({
  network,
  startPhone,
}) => {
  const [ann, ben] = await join(startPhone, 'ann', 'ben');
  await ben.phone.addContact(ann.did);
  await ben.phone.setRemark(ann.did, 'Sis');
  const walks = await ann.phone.makeGroup('Walks', [ben.did]);
  const masks = await ann.phone.makePrivateGroup('Masks');
  await ben.phone.joinGroup(await ann.phone.inviteTo(masks));
  await expectKnown(ann.phone, masks, 1);
  // Phones register for the pushes of each private group. Both have to be done before Ben's app ends.
  await expect.poll(() => network.state.pushBinds.list(), SLOW).toHaveLength(2);
  const shown = () => expect.poll(() => ben.phone.notifications(), SLOW);
  await ben.phone.stop();

  // The first push starts Ben's closed app. The later ones find it running.
  await ann.phone.write(masks, 'Guess who');
  await ben.phone.startHidden();
  await shown().toEqual({ titles: ['Kelbo'], badge: 1 });
  await ann.phone.write(walks, 'Hello all');
  await shown().toEqual({ titles: ['Kelbo', 'Walks'], badge: 2 });
  // The notice about the group's new name must not cause a notification, although there are unread
  // messages in the group.
  await ann.phone.describeGroup(walks, { name: 'Hikes' });
  await ann.phone.write(ben.did, 'Hello');
  await shown().toEqual({ titles: ['Kelbo', 'Sis', 'Walks'], badge: 3 });
  await expect.poll(async () => (await ann.phone.talk(ben.did))[0]?.status, SLOW).toBe('delivered');

  // Ben opens the app, which the first push has already started in the background.
  await ben.phone.openApp();
  await expect.poll(() => textsOf(ben, ann), SLOW).toEqual(['Hello']);
  await shown().toMatchObject({ badge: 3 });
  await ben.phone.open(ann.did);
  await shown().toEqual({ titles: ['Kelbo', 'Walks'], badge: 2 });
  await ben.phone.open(masks);
  await shown().toEqual({ titles: ['Walks'], badge: 1 });
  await ben.phone.open(walks);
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

test('after a switch only the new identity is notified', async ({ network, startPhone }) => {
  const [eve, gus] = await join(startPhone, 'eve', 'gus');
  const hal = await gus.phone.create('google', 'hal@example.com');
  await gus.phone.switchIdentity(gus.did);
  expect(await gus.phone.switchIdentity(hal)).toBe('ok');
  await expect.poll(() => network.state.pushTokens.list(tokenOwner(hal)), SLOW).toHaveLength(1);
  await gus.phone.stop();

  await eve.phone.setNickname('Eve');
  const nicknames = () => network.state.profiles.list().map(({ nickname }) => nickname);
  await expect.poll(nicknames, SLOW).toContain('Eve');
  await eve.phone.write(gus.did, 'Are you there?');
  await expect.poll(async () => (await eve.phone.talk(gus.did))[0]?.status, SLOW).toBe('sent');
  await eve.phone.write(hal, 'Or you?');
  await gus.phone.startHidden();
  const shown = () => gus.phone.notifications();
  await expect.poll(shown, SLOW).toEqual({ titles: ['Eve'], badge: 1 });
  expect((await gus.phone.talk(eve.did)).map(({ text }) => text)).toEqual(['Or you?']);
});

test('what is read on one phone loses its notification on the other one, too', async ({
  network,
  startPhone,
}) => {
  const [ivy, jon] = await join(startPhone, 'ivy', 'jon');
  const { phone: tablet } = await joinAgain(startPhone, 'jon');
  await tablet.stop();
  await ivy.phone.write(jon.did, 'Hello');
  await tablet.startHidden();
  await expect.poll(() => tablet.unread(ivy.did), SLOW).toBe(1);
  await expect.poll(tablet.notifications, SLOW).toMatchObject({ titles: [expect.any(String)] });

  await jon.phone.received(ivy.did, 'Hello');
  const readBefore = network.state.preferences.list().length;
  await jon.phone.open(ivy.did);
  await expect.poll(() => network.state.preferences.list().length, SLOW).toBe(readBefore + 1);
  await jon.phone.setAppState('background');
  await ivy.phone.write(jon.did, 'Are you there?');
  await tablet.received(ivy.did, 'Are you there?');
  await expect.poll(tablet.notifications, SLOW).toEqual({ titles: [expect.any(String)], badge: 1 });

  await jon.phone.setAppState('active');
  await tablet.openApp();
  const shownAfterLook = async () => {
    for (const state of ['background', 'active'] as const) await tablet.setAppState(state);
    return tablet.notifications();
  };
  const nothing = { titles: [], badge: 0 };
  await expect.poll(shownAfterLook, { ...SLOW, interval: 500 }).toEqual(nothing);
});

test('what was read of a private group in the list has no notification left', async ({
  network,
  startPhone,
}) => {
  const [pia, quy] = await join(startPhone, 'pia', 'quy');
  const bound = () => network.state.pushBinds.list().length;
  const before = bound();
  const masks = await pia.phone.makePrivateGroup('Masks');
  await quy.phone.joinGroup(await pia.phone.inviteTo(masks));
  await expectKnown(pia.phone, masks, 1);
  await expect.poll(bound, SLOW).toBe(before + 2);
  await quy.phone.stop();
  // More messages than the app loads of a chat after a restart.
  const count = 35;
  for (let each = 0; each < count; each += 1) await pia.phone.write(masks, 'Guess who');
  await quy.phone.startHidden();
  const shown = { titles: Array(count).fill('Kelbo'), badge: count };
  await expect.poll(quy.phone.notifications, SLOW).toEqual(shown);
  await quy.phone.stop();
  await quy.phone.startHidden();
  await quy.phone.openApp();
  await expect.poll(() => quy.phone.unread(masks), SLOW).toBe(count);
  await quy.phone.readInList(masks);
  await expect.poll(quy.phone.notifications, SLOW).toEqual({ titles: [], badge: 0 });
});

test('a text in a group whose key comes later keeps its only notification', async ({
  network,
  startPhone,
}) => {
  const [rob, sue, tom] = await join(startPhone, 'rob', 'sue', 'tom');
  const walks = await rob.phone.makeGroup('Walks', [sue.did, tom.did]);
  await rob.phone.write(walks, 'Before');
  await expect.poll(async () => (await sue.phone.talk(walks)).at(-1)?.text, SLOW).toBe('Before');
  await sue.phone.open(walks);
  await sue.phone.stop();
  await rob.phone.removeFromGroup(walks, tom.did);
  await rob.phone.write(walks, 'After');
  await expect.poll(async () => (await rob.phone.talk(walks)).at(-1)?.status, SLOW).toBe('sent');
  const chat = directSessionId(sue.did, rob.did);
  const allow = network.refuse('/v1/messages', chat);
  // Sue must not get the group's new key before `allow` lets her fetch it. Rob's phone could also
  // send it to her over the relay, so it is off.
  await rob.phone.stop();
  const handled = () => sue.phone.log().split('push_sync_done').length;
  const handledBefore = handled();
  await sue.phone.startHidden();
  const { notifications } = sue.phone;
  // One notification is for the message that Tom was removed. Without the group's new key, the
  // phone can't tell this message from a text.
  await expect.poll(notifications, SLOW).toEqual({ titles: ['Walks', 'Walks'], badge: 0 });
  await expect.poll(handled, SLOW).toBe(handledBefore + 2);
  allow();
  await sue.phone.sync();
  await expect.poll(async () => (await sue.phone.talk(walks)).at(-1)?.text, SLOW).toBe('After');
  await expect.poll(notifications, SLOW).toEqual({ titles: ['Walks'], badge: 1 });
});
