import { expect, onTestFinished, vi } from 'vitest';
import { test } from '../kit.ts';
import { join, joinAgain, textsOf } from './person.ts';

/** So long after the last time, a phone that is used again makes new keys. */
const LONG_MS = 13 * 60 * 60_000;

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

test('a text that comes while the list of blocked people is loaded again is not lost', async ({
  network,
  startPhone,
}) => {
  const [fay, gil] = await join(startPhone, 'fay', 'gil');
  await gil.phone.write(fay.did, 'Good night');
  await fay.phone.received(gil.did, 'Good night');
  // From now on, Fay's phone only asks the store for what is newer.
  await fay.phone.sync();
  await fay.phone.setAppState('background');
  const wakeUp = fay.phone.freeze();
  const { now } = Date;
  const clock = vi.spyOn(Date, 'now').mockImplementation(() => now() + LONG_MS);
  onTestFinished(() => clock.mockRestore());
  onTestFinished(network.lose('all but the stored'));
  await gil.phone.write(fay.did, 'Good morning');

  // Fay's phone makes new keys and then loads the list of blocked people again. The first attempt
  // fails. Just then the store finds the text, after it has answered with empty pages until then.
  const find = network.lie('/v1/messages', (_, asked) => {
    const { startToPullIndex: place } = JSON.parse(asked);
    const next = place && { ...place, senderSeq: `${Number(place.senderSeq) + 1}` };
    return { messages: [], maxPullIndex: next, reachedEnd: false };
  });
  network.watch('/v1/users/prekeys', () => {
    network.watch('/v1/blocks/list', () => {
      find();
      give();
    });
    // This comes last, because a refused request isn't shown to later listeners.
    const give = network.refuse('/v1/blocks/list');
  });
  wakeUp();
  await fay.phone.setClockAhead(LONG_MS);
  await fay.phone.setAppState('active');
  await fay.phone.received(gil.did, 'Good morning');
});
