import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { expect } from 'vitest';
import { didHex } from '@/lib/did';
import { openGroupText } from '@/services/crypto/social-crypto';
import { groupAddr } from '@/services/relay/addresses';
import { groupTopic } from '@/services/relay/topics';
import { MSG_TYPE } from '@/services/wire/message-types';
import {
  decodeMessage,
  decodePrivacyGroupMessage,
  encodeMessage,
  type Message,
} from '@/services/wire/relay-codec';
import type { LocalNetwork } from '../../localnet/network.ts';
import { test } from '../kit.ts';
import { join, type Person } from './person.ts';

const SLOW = { timeout: 60_000 };

/** Collects everything that is published in the group from now on. */
function listenIn(network: LocalNetwork, groupId: string): Uint8Array[] {
  const heard: Uint8Array[] = [];
  const group = groupTopic(groupAddr(hexToBytes(groupId)));
  network.overhear((topic, payload) => topic === group && heard.push(payload));
  return heard;
}

/** Changes that anybody can make to a message that they have overheard. */
const CHANGES: ((message: Message) => Partial<Message>)[] = [
  () => ({}),
  ({ messageType }) => ({ messageType: messageType === MSG_TYPE.EDIT ? 0 : MSG_TYPE.EDIT }),
  () => ({ hlc: { physicalTime: Date.now() + 1000, logicalCounter: 0 } }),
  ({ messageId }) => ({
    messageId: { senderDeviceId: new Uint8Array(16), ...messageId, senderSeq: 99 },
  }),
];

const textsIn = async ({ phone }: Person, groupId: string) =>
  (await phone.talk(groupId)).filter(({ system }) => !system).map(({ text }) => text);

/** Each person writes after everybody has read the others, so that all have the newest key. */
async function greet(groupId: string, people: Person[]): Promise<string[]> {
  const texts: string[] = [];
  for (const { phone } of people) {
    texts.push(`hello ${texts.length}`);
    await phone.write(groupId, texts.at(-1) ?? '');
    for (const each of people) await expect.poll(() => textsIn(each, groupId), SLOW).toEqual(texts);
  }
  return texts;
}

/**
 * Creates a group that the first person owns. Resolves once the others have joined and the owner
 * has the newest key: there is a new one each time somebody joins.
 */
async function gather(kind: string, [owner, ...others]: [Person, ...Person[]]) {
  const groupId = await (kind === 'normal'
    ? owner.phone.makeGroup('Walks')
    : owner.phone.makePrivateGroup('Masks'));
  const link = await owner.phone.inviteTo(groupId);
  for (const { phone } of others) await phone.joinGroup(link);
  const newest = async () => (await owner.phone.groupSecrets(groupId)).keys.at(-1)?.epoch;
  await expect.poll(newest, SLOW).toBe(others.length + 1);
  return groupId;
}

test('who is blocked does not go on talking in a new group', async ({ startPhone }) => {
  const [ann, ben] = await join(startPhone, 'blocked', 'blocking');
  const known = await ann.phone.makeGroup('Walks', [ben.did]);
  await ann.phone.write(known, 'hello');
  await expect.poll(() => textsIn(ben, known), SLOW).toEqual(['hello']);

  await ben.phone.block(ann.did);
  const unwanted = await ann.phone.makeGroup('Listen to me', [ben.did]);
  await ann.phone.write(unwanted, 'you there');
  await ann.phone.write(known, 'still here');
  await expect.poll(() => textsIn(ben, known), SLOW).toEqual(['hello', 'still here']);
  expect((await ben.phone.myGroups()).map(({ groupId }) => groupId)).toEqual([known]);
});

test('nothing in a private group tells who its members are', async ({ network, startPhone }) => {
  const people = await join(startPhone, 'ann', 'ben', 'cat');
  const [ann, ben, cat] = people;
  const group = await gather('private', people);
  const heard = listenIn(network, group);
  await greet(group, people);
  const { id = '' } = (await ann.phone.talk(group)).find(({ fromMe }) => fromMe) ?? {};
  await ann.phone.edit(group, id, 'edited');
  await ben.phone.react(group, id, '👍');
  for (const { phone } of people) await phone.open(group);
  await ann.phone.announce(group, 'Hello everybody');
  const isReacted = async () => (await cat.phone.talk(group)).some(({ reactions }) => reactions);
  await expect.poll(isReacted, SLOW).toBe(true);

  const { keys } = await ann.phone.groupSecrets(group);
  const opened = heard.flatMap((payload) => {
    const { messageType, messageContent } = decodeMessage(payload);
    if (messageType === MSG_TYPE.PRIVACY_KEY_UPDATE || messageType === MSG_TYPE.READ) return [];
    const { keyEpoch, nonce, ciphertext } = decodePrivacyGroupMessage(messageContent);
    const key = keys.find(({ epoch }) => epoch === keyEpoch)?.key;
    return key ? [openGroupText(key, nonce, ciphertext, group, keyEpoch)] : [];
  });
  // The group's messages were three texts, an edit and a reaction.
  expect(opened).toHaveLength(5);
  const all = Buffer.concat([...heard, ...opened]);
  for (const { did, phone } of people) {
    const session = await phone.deviceSession();
    for (const name of [didHex(did), session?.deviceId ?? '', session?.signerPub ?? '']) {
      expect(all.includes(name)).toBe(false);
      expect(all.includes(Buffer.from(name, 'hex'))).toBe(false);
    }
  }
});

test.for(['normal', 'private'])(
  'in a %s group, strangers and former members are not heard and hold up nothing',
  async (kind, { network, startPhone }) => {
    const people = await join(startPhone, `amy-${kind}`, `bob-${kind}`, `cleo-${kind}`);
    const [amy, bob, cleo] = people;
    const group = await gather(kind, people);
    const heard = listenIn(network, group);
    const texts = await greet(group, people);

    const secrets = await bob.phone.groupSecrets(group);
    const cleoBox = (await cleo.phone.groupSecrets(group)).identity?.box.publicKey;
    await cleo.phone.stop();
    const ownKey = secrets.identity?.sign.publicKey;
    await amy.phone.removeFromGroup(group, ownKey ? bytesToHex(ownKey) : bob.did);

    const forge = (payload: Uint8Array) => {
      network.forgeLive(groupTopic(groupAddr(hexToBytes(group))), payload);
      network.forgeStored(payload);
    };
    for (const payload of [...heard]) {
      const message = decodeMessage(payload);
      for (const change of CHANGES) forge(encodeMessage({ ...message, ...change(message) }));
      forge(payload.subarray(0, payload.length / 2));
    }
    const boxes = cleoBox ? [cleoBox] : [];
    await bob.phone.speakFromOutside(group, secrets, boxes);

    await amy.phone.write(group, 'after all that');
    await cleo.phone.start();
    for (const person of [amy, cleo]) {
      await expect.poll(() => textsIn(person, group), SLOW).toEqual([...texts, 'after all that']);
    }
    await cleo.phone.write(group, 'well');
    await expect.poll(async () => (await textsIn(amy, group)).at(-1), SLOW).toBe('well');
  },
);
