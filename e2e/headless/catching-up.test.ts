import { expect } from 'vitest';
import { test } from '../kit.ts';
import { join, joinAgain, textsOf } from './person.ts';

const numbered = (count: number) => Array.from({ length: count }, (_, number) => `text ${number}`);

test('after a long talk and a restart, what is new comes, and what was deleted stays away', async ({
  startPhone,
}) => {
  const [ann, ben] = await join(startPhone, 'ann', 'ben');
  for (const text of numbered(12)) {
    await ann.phone.write(ben.did, text);
    await ben.phone.received(ann.did, text);
    await ben.phone.write(ann.did, `about ${text}`);
    await ann.phone.received(ben.did, `about ${text}`);
  }
  await ben.phone.deleteText(ann.did, 'text 1');
  const before = await textsOf(ben, ann);
  await ben.phone.stop();
  await ann.phone.write(ben.did, 'while you were away');

  await ben.phone.start();
  await ben.phone.received(ann.did, 'while you were away');
  // If a message couldn't be decrypted, the chat says so only after further tries, such as this
  // sync.
  await ben.phone.sync();
  expect(await textsOf(ben, ann)).toEqual([...before, 'while you were away']);
});

test('one sync brings all that the other own phone wrote to several people', async ({
  startPhone,
}) => {
  const [cem, dan, eve] = await join(startPhone, 'cem', 'dan', 'eve');
  const peers = [dan, eve];
  const second = await joinAgain(startPhone, 'cem');
  await second.phone.stop();
  // The store's list of people who have written leaves out contacts, so Cem's second phone has to
  // find the chat with Dan in another way.
  await cem.phone.addContact(dan.did);
  const texts = numbered(130);
  for (const text of texts) {
    for (const { did } of peers) await cem.phone.write(did, text);
    for (const { phone } of peers) await phone.received(cem.did, text);
  }

  await second.phone.start();
  for (const peer of peers) await expect.poll(() => textsOf(second, peer)).toEqual(texts);
});
