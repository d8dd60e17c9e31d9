import { bytesToHex } from '@noble/hashes/utils.js';
import { expect } from 'vitest';
import {
  decodeBundle,
  decodeMessage,
  encodeBundle,
  encodeMessage,
  type Message,
} from '@/services/wire/relay-codec';
import type { LocalNetwork } from '../../localnet/network.ts';
import { WAIT_MS } from '../../test/patience.ts';
import { test } from '../kit.ts';
import { join, type Person, talkOf, textsOf } from './person.ts';

// A message that can't be decrypted is tried again after 15 s, and once more 30 s later.
const SLOW = { timeout: WAIT_MS };

/** Waits until both phones show the same conversation. */
const expectSameTalk = (ann: Person, ben: Person) =>
  expect
    .poll(async () => ({ ben: await talkOf(ben, ann), ann: await talkOf(ann, ben) }), SLOW)
    .toSatisfy((talks) => JSON.stringify(talks.ann) === JSON.stringify(talks.ben));

test('a phone that ends at any write loses nothing and sends nothing twice', async ({
  startPhone,
}) => {
  const [ann, ...others] = await join(startPhone, 'ann', 'ben', 'cem', 'dan', 'eve');
  const lastWrite = 32;
  const live = async ({ phone, did }: Person, first: number) => {
    for (let write = first; write <= lastWrite; write += others.length) {
      await phone.stopAtWrite(write);
      // The phone's process may be killed before it can answer the command.
      phone.write(ann.did, `from the phone that ends at ${write}`).catch(() => {});
      await ann.phone.write(did, `to the phone that ends at ${write}`);
      await Promise.race([phone.ended, new Promise((resolve) => setTimeout(resolve, 1500))]);
      await phone.stop();
      await phone.start();
    }
  };
  await Promise.all(others.map((person, index) => live(person, index + 1)));
  for (const person of others) {
    await expectSameTalk(ann, person);
    const received = (await textsOf(person, ann)).filter((text) => text.startsWith('to'));
    expect(received).toHaveLength(lastWrite / others.length);
  }
});

test('a phone that ends before the relay has answered still learns that its text has arrived', async ({
  network,
  startPhone,
}) => {
  const [ann, ben] = await join(startPhone, 'ana', 'benno');
  await ann.phone.write(ben.did, 'one');
  const marks = async () => (await ann.phone.talk(ben.did)).map(({ status }) => status);
  await expect.poll(marks, SLOW).toEqual(['delivered']);

  const stopped = new Promise<void>((resolve) => {
    const end = network.overhear(() => {
      end();
      resolve(ann.phone.stop());
    });
  });
  ann.phone.write(ben.did, 'two').catch(() => {});
  await stopped;
  await expect.poll(() => textsOf(ben, ann), SLOW).toEqual(['one', 'two']);
  await ann.phone.start();
  await expect.poll(marks, SLOW).toEqual(['delivered', 'delivered']);
  expect(await textsOf(ben, ann)).toEqual(['one', 'two']);
});

test('messages come by relay, push and pull, in any order, and stand there once', async ({
  network,
  startPhone,
}) => {
  const [ann, ben, spy] = await join(startPhone, 'amy', 'bob', 'spy');
  await spy.phone.overhear(ben.did);
  await ben.phone.stop();
  const texts = ['one', 'two', 'three', 'four', 'five'];
  for (const text of texts) await ann.phone.write(ben.did, text);
  const payloads = await spy.phone.heard(texts.length);
  emptyStore(network);
  await ben.phone.start();
  const shuffled = [4, 2, 0, 3, 1].flatMap((index) => payloads[index] ?? []);
  for (const payload of [...shuffled, ...shuffled]) await spy.phone.publish(ben.did, payload);
  for (const payload of shuffled) await ben.phone.receivePush(payload);
  await expect.poll(() => textsOf(ben, ann), SLOW).toEqual(texts);

  // This text arrives three times: live from the relay, by a push, and from the store. It must show
  // only once.
  await ann.phone.write(ben.did, 'six');
  await expect.poll(() => textsOf(ben, ann)).toEqual([...texts, 'six']);
  await ben.phone.receivePush((await spy.phone.heard(texts.length + 1)).at(-1) ?? new Uint8Array());
  await ben.phone.sync();
  await expectSameTalk(ann, ben);
  expect(await ben.phone.talk(ann.did)).toHaveLength(6);
});

/** Deletes all messages in the store, so that phones can't fetch them. */
function emptyStore({ state: { messages } }: LocalNetwork): void {
  const first = () => messages.page([], { limit: 1 }).last;
  for (let key = first(); key; key = first()) messages.delete(...key.split(' '));
}

test.for([10, -10])(
  'a clock that is %i minutes off changes no order',
  async (minutes, { startPhone }) => {
    const [ann, ben] = await join(startPhone, `ada${minutes}`, `bea${minutes}`);
    const texts: string[] = [];
    const say = async (from: Person, to: Person) => {
      texts.push(`text ${texts.length}`);
      await from.phone.write(to.did, texts.at(-1) ?? '');
      await expect.poll(() => textsOf(to, from)).toEqual(texts);
    };
    await say(ann, ben);
    await ben.phone.setClockAhead(minutes * 60_000);
    for (let turn = 0; turn < 2; turn += 1) {
      await say(ann, ben);
      await say(ben, ann);
    }
    await Promise.all([ann.phone.write(ben.did, 'at once'), ben.phone.write(ann.did, 'at once')]);
    await expect.poll(() => textsOf(ann, ben)).toHaveLength(7);
    await expectSameTalk(ann, ben);
  },
);

test('after a phone got old keys back, both talk on, and see what they missed', async ({
  startPhone,
}) => {
  const [ann, ben] = await join(startPhone, 'ava', 'ben2');
  const say = async (from: Person, to: Person, text: string) => {
    await from.phone.write(to.did, text);
    await expect.poll(() => textsOf(to, from)).toContain(text);
  };
  await say(ann, ben, 'one');
  await say(ben, ann, 'two');
  const restore = ben.phone.copySecrets();
  await say(ann, ben, 'three');
  await say(ben, ann, 'four');
  await ben.phone.stop();
  restore();
  await ben.phone.start();

  const tries: string[] = [];
  const understandEachOther = async () => {
    const text = `still there? ${tries.length}`;
    tries.push(text);
    await Promise.all([ann.phone.write(ben.did, text), ben.phone.write(ann.did, text)]);
    await new Promise((resolve) => setTimeout(resolve, 500));
    const read = [...(await textsOf(ann, ben)), ...(await textsOf(ben, ann))];
    // Both people write the same text, so each phone must show it twice, which makes four. A text
    // can take longer than half a second to arrive, so the earlier ones are checked again too.
    return tries.some((text) => read.filter((each) => each === text).length === 4);
  };
  await expect.poll(understandEachOther, SLOW).toBe(true);

  // Some messages can't be decrypted since Ben's phone got its older keys back. Each sync tries
  // them again, and in the end shows notices with the same ids in their place. Then both phones
  // list the same ids.
  const talks = () => Promise.all([ann.phone.talk(ben.did), ben.phone.talk(ann.did)]);
  const countVersions = async () => {
    await Promise.all([ann.phone.sync(), ben.phone.sync()]);
    return new Set((await talks()).map((talk) => talk.map(({ id }) => id).join())).size;
  };
  await expect.poll(countVersions, SLOW).toBe(1);
  for (const { text, undecryptable } of (await talks()).flat()) {
    expect(text === '').toBe(undecryptable === true);
  }
});

test('after a phone got all its data back from a backup, both soon hear each other again', async ({
  startPhone,
}) => {
  const [ann, ben] = await join(startPhone, 'abby', 'bert');
  const exchange = async (text: string) => {
    await ann.phone.write(ben.did, text);
    await ben.phone.received(ann.did, text);
    await ben.phone.write(ann.did, `${text}!`);
    await ann.phone.received(ben.did, `${text}!`);
  };
  await exchange('early');
  await ben.phone.stop();
  const restore = ben.phone.copyData();
  await ben.phone.start();
  for (let text = 0; text < 10; text += 1) await exchange(`later ${text}`);
  await ben.phone.stop();
  restore();
  await ben.phone.start();

  // The first texts are lost, because Ben's phone no longer has the keys.
  for (let text = 0; text < 10; text += 1) {
    await ann.phone.write(ben.did, `hello ${text}`);
    await ben.phone.sync();
    await ben.phone.write(ann.did, `hi ${text}`);
    await ann.phone.sync();
  }
  await expect.poll(() => textsOf(ben, ann), SLOW).toContain('hello 9');
  await expect.poll(() => textsOf(ann, ben), SLOW).toContain('hi 9');
});

test('junk on the inbox topic shows nothing and stops nobody', async ({ startPhone }) => {
  const [ann, ben, eve] = await join(startPhone, 'una', 'bill', 'mallory');
  await eve.phone.overhear(ben.did);
  await ann.phone.write(ben.did, 'from Una');
  await eve.phone.write(ben.did, 'from Mallory');
  const heard = (await eve.phone.heard(2)).map(decodeMessage);
  const by = ({ did }: Person) => {
    const message = heard.find(({ sender }) => did.endsWith(bytesToHex(sender)));
    if (!message) throw new Error('it was not heard');
    return message;
  };
  const [fromAnn, fromEve] = [by(ann), by(eve)];
  const payload = encodeMessage(fromAnn);
  const bundle = decodeBundle(fromAnn.messageContent);
  const resigned = encodeBundle({ ...bundle, sigSigner: bundle.sigSigner.map((byte) => byte ^ 1) });

  const junk = {
    nothing: new Uint8Array(),
    noise: new Uint8Array([1, 2, 3]),
    'cut off': payload.slice(0, -20),
    'said again': payload,
    'said again under another number': numbered(fromAnn, 7),
    'signed with the wrong key': numbered({ ...fromAnn, messageContent: resigned }, 8),
    "in another's name": numbered({ ...fromEve, sender: fromAnn.sender }, 9),
    "in another's name, from their device": numbered({ ...fromAnn, ...contentOf(fromEve) }, 10),
  };
  for (const payload of Object.values(junk)) await eve.phone.publish(ben.did, payload);
  await ann.phone.write(ben.did, 'on we go');
  await expect.poll(() => textsOf(ben, ann)).toEqual(['from Una', 'on we go']);

  // After a restart, Ben's phone fetches the invalid messages again, now from the store, and must
  // still ignore them.
  await ben.phone.stop();
  await ben.phone.start();
  await ben.phone.sync();
  await ann.phone.write(ben.did, 'and on');
  await expect.poll(() => textsOf(ben, ann)).toEqual(['from Una', 'on we go', 'and on']);
  await expectSameTalk(ann, ben);
  await expectSameTalk(eve, ben);
});

const numbered = (message: Message, senderSeq: number): Uint8Array =>
  encodeMessage({
    ...message,
    messageId: { senderDeviceId: new Uint8Array(), ...message.messageId, senderSeq },
  });

const contentOf = ({ messageContent, helloParams }: Message) => ({
  messageContent,
  ...(helloParams && { helloParams }),
});

test('two people with three devices each write at once, and all six show the same', async ({
  startPhone,
}) => {
  const [ann, ben] = await join(startPhone, 'ivy', 'jon');
  const addDevices = async ({ did, phone }: Person, name: string): Promise<Person[]> => {
    const others = await Promise.all([startPhone(name), startPhone(name)]);
    for (const other of others) await other.recover('google', `${name}@example.com`);
    return [phone, ...others].map((each) => ({ did, phone: each }));
  };
  const devices = await Promise.all([addDevices(ann, 'ivy'), addDevices(ben, 'jon')]);
  const all = devices.flatMap((own, index) =>
    own.map((device) => ({ device, peer: index === 0 ? ben : ann })),
  );
  const texts = ['one', 'two', 'three', 'four', 'five'];
  await Promise.all(
    all.map(async ({ device, peer }) => {
      for (const text of texts) await device.phone.write(peer.did, text);
    }),
  );

  const talks = async () => {
    // Each device gets the texts of the user's other devices over the relay. The sync fetches those
    // that got lost there.
    await Promise.all(all.map(({ device }) => device.phone.sync()));
    return Promise.all(all.map(({ device, peer }) => talkOf(device, peer)));
  };
  await expect
    .poll(async () => (await talks()).map(({ length }) => length), SLOW)
    .toEqual(all.map(() => all.length * texts.length));
  const [first, ...others] = await talks();
  for (const talk of others) expect(talk).toEqual(first);
});
