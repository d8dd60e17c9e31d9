import { setTimeout as pause } from 'node:timers/promises';
import { expect } from 'vitest';
import { test } from '../kit.ts';
import { join, joinAgain, type Person, talkOf, textsOf } from './person.ts';

test('a burst of texts outlives the relay and the servers, which go and come back', async ({
  network,
  startPhone,
}) => {
  const [ann, ben] = await join(startPhone, 'ann', 'ben');
  const takeAwayFor = async (ms: number, part: 'relay' | 'servers') => {
    const bringBack = await network.takeAway(part);
    await pause(ms);
    await bringBack();
  };

  const texts = Array.from({ length: 30 }, (_, number) => `text ${number}`);
  const outages: Promise<void>[] = [];
  for (const text of texts) {
    if (text === 'text 10') outages.push(takeAwayFor(1000, 'relay'));
    if (text === 'text 20') outages.push(takeAwayFor(3000, 'servers'));
    await ann.phone.write(ben.did, text);
    await pause(20);
  }
  await Promise.all(outages);

  const isOver = { timeout: 60_000 };
  await expect.poll(() => textsOf(ben, ann), isOver).toEqual(texts);
  const delivered = texts.map(() => expect.objectContaining({ status: 'delivered' }));
  await expect.poll(() => ann.phone.talk(ben.did), isOver).toEqual(delivered);
  expect(await talkOf(ben, ann)).toEqual(await talkOf(ann, ben));
});

test('texts stand in the order in which they were written, at every moment', async ({
  network,
  startPhone,
}) => {
  const [ann, ben] = await join(startPhone, 'abe', 'bea');
  const tablet = await joinAgain(startPhone, 'abe');
  await ben.phone.write(ann.did, 'hello');
  await expect.poll(() => textsOf(ann, ben)).toEqual(['hello']);

  const bringBack = [await network.takeAway('relay'), await network.takeAway('servers')];
  // These are more texts than the app loads at its start.
  const texts = Array.from({ length: 40 }, (_, number) => `${number}`);
  await ann.phone.watchOrder(ben.did);
  for (const text of texts) {
    await ann.phone.write(ben.did, text);
    await pause(50);
  }
  const written = texts.map((_, count) => texts.slice(0, count + 1).join(' '));
  expect(await ann.phone.ordersSeen()).toEqual(written);
  await ann.phone.stop();
  await ann.phone.start();
  await ann.phone.watchOrder(ben.did);
  for (const bring of bringBack) await bring();
  texts.push('last');
  await ann.phone.write(ben.did, 'last');

  const isOver = { timeout: 60_000 };
  await expect.poll(() => textsOf(ben, ann), isOver).toEqual(['hello', ...texts]);
  const onTablet = async () => {
    await tablet.phone.sync();
    return textsOf(tablet, ben);
  };
  await expect.poll(onTablet, isOver).toEqual(['hello', ...texts]);
  const orders = await ann.phone.ordersSeen();
  expect(orders.filter((order) => !texts.join(' ').startsWith(order))).toEqual([]);
});

test.for(['direct', 'group', 'private'])(
  'a text that the relay has accepted and lost arrives late, in its place (%s)',
  async (kind, { network, startPhone }) => {
    const [ann, ben] = await join(startPhone, `ann-${kind}`, `ben-${kind}`);
    const [annsChat, bensChat] = await beginChat(kind, ann, ben);
    const sent = async () =>
      (await ann.phone.talk(annsChat)).flatMap(({ system, text, status }) =>
        system ? [] : `${text}: ${status}`,
      );
    await ann.phone.write(annsChat, 'Are you coming?');
    await ben.phone.received(bensChat, 'Are you coming?');
    const end = network.lose('all');
    await ann.phone.write(annsChat, 'No, at five');
    await expect.poll(sent).toContain('No, at five: sent');
    end();
    await ben.phone.open(bensChat);
    await ann.phone.write(annsChat, 'Bring a coat');
    await expect.poll(sent).toContain('Bring a coat: read');
    expect(await sent()).toContain('No, at five: sent');

    const texts = ['Are you coming?', 'No, at five', 'Bring a coat'];
    const isRepaired = { timeout: 30_000 };
    await expect.poll(sent, isRepaired).toEqual(texts.map((text) => `${text}: read`));
    const received = await ben.phone.talk(bensChat);
    expect(received.flatMap(({ system, text }) => (system ? [] : text))).toEqual(texts);
  },
);

test.for(['direct', 'private'])(
  'a lost text arrives, whatever was written after it, if the app was started again (%s)',
  async (kind, { network, startPhone }) => {
    const [ann, ben] = await join(startPhone, `una-${kind}`, `ugo-${kind}`);
    const [annsChat, bensChat] = await beginChat(kind, ann, ben);
    const last = async () => (await ann.phone.talk(annsChat)).at(-1);
    await ann.phone.write(annsChat, 'Are you coming?');
    await ben.phone.received(bensChat, 'Are you coming?');
    await ben.phone.stop();
    const end = network.lose('all');
    await ann.phone.write(annsChat, 'No, at five');
    await expect.poll(last).toMatchObject({ text: 'No, at five', status: 'sent' });
    end();
    // These are more texts than the app loads at its start.
    for (let number = 0; number < 35; number += 1) await ann.phone.write(annsChat, `${number}`);
    await expect.poll(last).toMatchObject({ text: '34', status: 'sent' });
    await ann.phone.stop();
    await ann.phone.start();
    await ben.phone.start();
    await ben.phone.open(bensChat);
    await ben.phone.received(bensChat, 'No, at five');
  },
);

test.for(['group', 'private'])(
  'a lost text arrives in a group, also if only others have written since (%s)',
  async (kind, { network, startPhone }) => {
    const [ada, bob, cem] = await join(startPhone, `ada-${kind}`, `bob-${kind}`, `cem-${kind}`);
    const [group] = await beginChat(kind, ada, bob);
    await cem.phone.joinGroup(await ada.phone.inviteTo(group));
    await ada.phone.write(group, 'first');
    await cem.phone.received(group, 'first');
    const end = network.lose('all');
    await ada.phone.write(group, 'lost');
    await expect
      .poll(() => ada.phone.talk(group))
      .toContainEqual(expect.objectContaining({ text: 'lost', status: 'sent' }));
    end();
    await ada.phone.write(group, 'next');
    for (let number = 0; number < 35; number += 1) await cem.phone.write(group, `${number}`);
    for (const { phone } of [ada, bob]) await phone.received(group, '34');
    await ada.phone.stop();
    await ada.phone.start();
    await bob.phone.open(group);
    await bob.phone.received(group, 'lost');
  },
);

test('a lost last text arrives after a later sync, even if the recipient was away', async ({
  startPhone,
  network,
}) => {
  const [ann, ben] = await join(startPhone, 'ada', 'bo');
  await ann.phone.write(ben.did, 'See you at five');
  await ben.phone.received(ann.did, 'See you at five');
  // A phone looks for lost texts only once another one is known to have arrived.
  await expect.poll(() => ann.phone.talk(ben.did)).toMatchObject([{ status: 'delivered' }]);
  await ben.phone.stop();
  const end = network.lose('all');
  await ann.phone.write(ben.did, 'No, at six');
  await expect.poll(() => ann.phone.talk(ben.did)).toMatchObject([{}, { status: 'sent' }]);
  end();
  await ben.phone.start();
  const afterSync = async () => {
    await ann.phone.sync();
    return textsOf(ben, ann);
  };
  const texts = ['See you at five', 'No, at six'];
  await expect.poll(afterSync, { timeout: 60_000 }).toEqual(texts);
});

test.for([
  { event: 'stays open', restarts: false },
  { event: 'is started again', restarts: true },
])(
  "whoever was added while the relay lost messages hears of the group, if the owner's app $event",
  async ({ restarts }, { network, startPhone }) => {
    const [ann, ben] = await join(startPhone, `amy-${restarts}`, `bob-${restarts}`);
    const group = await ann.phone.makeGroup('Walks');
    const end = network.lose('all');
    await ann.phone.addToGroup(group, ben.did);
    await expect.poll(() => ann.phone.log()).toContain('已发群钥');
    // The owner's phone may be sending the key a second time, because the group is so new.
    await pause(3000);
    if (restarts) await ann.phone.stop();
    end();
    if (restarts) await ann.phone.start();
    await ann.phone.write(group, 'welcome');
    const texts = async () => (await ben.phone.talk(group)).map(({ text }) => text);
    await expect.poll(texts, { timeout: 60_000 }).toContain('welcome');
  },
);

/** Begins a chat of this kind. Returns the names by which the two phones know it. */
async function beginChat(kind: string, ann: Person, ben: Person): Promise<[string, string]> {
  if (kind === 'direct') return [ben.did, ann.did];
  const group = await (kind === 'group'
    ? ann.phone.makeGroup('Walks')
    : ann.phone.makePrivateGroup('Masks'));
  await ben.phone.joinGroup(await ann.phone.inviteTo(group));
  return [group, group];
}
