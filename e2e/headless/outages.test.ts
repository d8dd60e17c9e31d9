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
