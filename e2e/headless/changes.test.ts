import { expect } from 'vitest';
import { test } from '../kit.ts';
import { join, joinAgain, type Person } from './person.ts';

const SLOW = { timeout: 60_000 };

/** What a phone shows of the conversation, in a form that is equal on all phones. */
async function shown({ phone, did }: Person, peer: Person) {
  await phone.sync();
  return (await phone.talk(peer.did)).map(({ text, reactions = {}, fromMe }) => ({
    author: fromMe ? did : peer.did,
    text,
    reactions: Object.fromEntries(
      Object.entries(reactions).map(([by, emojis]) => [by === 'me' ? did : by, emojis]),
    ),
  }));
}

test('what was changed during an outage reaches everybody, though the phone ends meanwhile', async ({
  network,
  startPhone,
}) => {
  const [ann, ben] = await join(startPhone, 'ann', 'ben');
  const tablet = await joinAgain(startPhone, 'ann');
  await ann.phone.write(ben.did, 'pay 100');
  await ben.phone.received(ann.did, 'pay 100');
  await ben.phone.write(ann.did, 'really?');
  await ann.phone.received(ben.did, 'really?');
  const both = () => Promise.all([shown(ben, ann), shown(tablet, ben)]);
  await expect.poll(both, SLOW).toMatchObject([
    [{}, {}],
    [{}, {}],
  ]);

  const [first, second] = await ann.phone.talk(ben.did);
  const bringBack = await Promise.all([network.takeAway('relay'), network.takeAway('servers')]);
  await ann.phone.edit(ben.did, first?.id ?? '', 'pay 50');
  await ann.phone.edit(ben.did, first?.id ?? '', 'pay 10');
  await ann.phone.react(ben.did, second?.id ?? '', '👍');
  await ann.phone.stop();
  for (const back of bringBack) await back();
  await ann.phone.start();

  const talk = [
    { author: ann.did, text: 'pay 10', reactions: {} },
    { author: ben.did, text: 'really?', reactions: { [ann.did]: ['👍'] } },
  ];
  await expect.poll(both, SLOW).toEqual([talk, talk]);
  expect(await shown(ann, ben)).toEqual(talk);
});

test('a reaction comes to a phone that has not got its text yet', async ({ startPhone }) => {
  const [cem, dan] = await join(startPhone, 'cem', 'dan');
  const tablet = await joinAgain(startPhone, 'cem');
  await cem.phone.write(dan.did, 'hello');
  await dan.phone.received(cem.did, 'hello');
  await tablet.phone.sync();
  for (const text of ['one', 'two', 'three']) {
    await cem.phone.write(dan.did, text);
    await dan.phone.received(cem.did, text);
    const { id = '' } = (await dan.phone.talk(cem.did)).at(-1) ?? {};
    await dan.phone.react(cem.did, id, '👍');
  }
  const reactions = { [dan.did]: ['👍'] };
  const talk = [{}, { reactions }, { reactions }, { reactions }];
  await expect.poll(() => shown(cem, dan), SLOW).toMatchObject(talk);
  await expect.poll(() => shown(tablet, dan), SLOW).toMatchObject(talk);
});

test('what is written, changed and read on one phone shows on the other one by itself', async ({
  startPhone,
}) => {
  const [gil, hana] = await join(startPhone, 'gil', 'hana');
  const { phone: tablet } = await joinAgain(startPhone, 'gil');
  await hana.phone.write(gil.did, 'hello');
  for (const phone of [gil.phone, tablet]) await phone.received(hana.did, 'hello');
  // Hana's phone is off, so Gil's tablet can learn of the text only from his phone.
  await hana.phone.stop();
  await gil.phone.write(hana.did, 'on my way');
  await tablet.received(hana.did, 'on my way');

  const [hello, own] = await gil.phone.talk(hana.did);
  await gil.phone.edit(hana.did, own?.id ?? '', 'almost there');
  await gil.phone.react(hana.did, hello?.id ?? '', '👍');
  const changed = [{ reactions: { me: ['👍'] } }, { text: 'almost there' }];
  await expect.poll(() => tablet.talk(hana.did), SLOW).toMatchObject(changed);

  expect(await tablet.unread(hana.did)).toBe(1);
  await gil.phone.open(hana.did);
  const unreadInFront = async () => {
    for (const state of ['background', 'active'] as const) await tablet.setAppState(state);
    return tablet.unread(hana.did);
  };
  await expect.poll(unreadInFront, { ...SLOW, interval: 500 }).toBe(0);

  // Hana writes again while Gil's phone still shows the conversation. That message must count as
  // read on his tablet too.
  await hana.phone.start();
  await hana.phone.write(gil.did, 'see you');
  for (const phone of [gil.phone, tablet]) await phone.received(hana.did, 'see you');
  await expect.poll(unreadInFront, { ...SLOW, interval: 500 }).toBe(0);
});

test('two own phones edit a text at once, and everybody ends with the same one', async ({
  startPhone,
}) => {
  const [eve, fay] = await join(startPhone, 'eve', 'fay');
  const tablet = await joinAgain(startPhone, 'eve');
  const everybody = () => Promise.all([shown(eve, fay), shown(tablet, fay), shown(fay, eve)]);
  const texts = ['one', 'two', 'three'];
  for (const text of texts) await eve.phone.write(fay.did, text);
  await expect.poll(everybody, SLOW).toMatchObject([texts, texts, texts].map(withText));

  for (const { id } of await eve.phone.talk(fay.did)) {
    await Promise.all([
      eve.phone.edit(fay.did, id, 'from the phone'),
      tablet.phone.edit(fay.did, id, 'from the tablet'),
    ]);
  }
  // Once these texts have arrived, all edits have too, because messages keep their order.
  await eve.phone.write(fay.did, 'done');
  await tablet.phone.write(fay.did, 'done');
  const all = [{}, {}, {}, { text: 'done' }, { text: 'done' }];
  await expect.poll(everybody, SLOW).toMatchObject([all, all, all]);
  const [first, ...others] = await everybody();
  expect(others).toEqual([first, first]);
});

const withText = (texts: string[]) => texts.map((text) => ({ text }));
