import { setTimeout as pause } from 'node:timers/promises';
import { expect } from 'vitest';
import { test } from '../kit.ts';
import { join, talkOf, textsOf } from './person.ts';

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
  const tablet = { did: ann.did, phone: await startPhone('tablet') };
  await tablet.phone.recover('google', 'abe@example.com');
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
