import { hexToBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { beforeEach, expect, test, vi } from 'vitest';
import { clearGroupKeyRing, putGroupKey } from '@/services/groups/keys/group-keyring';
import type { Message } from '@/services/wire/relay-codec';
import { groupNonceOf, isGroupHeadAltered } from './group-head';
import {
  parseGroupMessage,
  parseGroupReceipt,
  publishGroupEdit,
  publishGroupMessage,
  publishGroupReadReceipt,
} from './group-transport';
import { aSigner, aTopic, forgeries, GROUP, stampOf, stored } from './group-wire-fixture';

const KEY = new Uint8Array(32).fill(7);
const ANCHOR = { senderDeviceId: hexToBytes('bb'.repeat(16)), senderSeq: 4 };

beforeEach(() => void vi.spyOn(console, 'warn').mockReturnValue());

/** Ann writes to a group, and Ben reads it if he has its key. */
async function setUp({ hasKey = true } = {}) {
  const [ann, ben] = [aSigner('a1'), aSigner('b2')];
  const topic = aTopic();
  await putGroupKey(ann.signer.did, GROUP, 0, KEY);
  if (hasKey) await putGroupKey(ben.signer.did, GROUP, 0, KEY);
  else await clearGroupKeyRing(ben.signer.did, GROUP);
  const accountKeyOf = vi.fn(async (did: string): Promise<string | null> => {
    return [ann, ben].find(({ signer }) => signer.did.endsWith(did))?.accountKey ?? null;
  });
  const sending = (seq: number) => ({
    ...{ transport: topic.transport, signer: ann.signer, groupId: GROUP, ...stampOf(seq) },
  });
  const parse = (message: Message) => parseGroupMessage(message, ben.signer.did, accountKeyOf);
  return { topic, accountKeyOf, sending, parse };
}

test('a text reaches the others, live and from the store', async () => {
  const { topic, sending, parse } = await setUp();
  await publishGroupMessage(sending(3), 'hello', true);
  expect(topic.last()).toMatchObject({ messageType: 5, mentionAll: true });

  const device = 'a1'.repeat(16);
  for (const message of [topic.last(), stored(topic.last())]) {
    expect(await parse(message)).toMatchObject({
      status: 'ok',
      item: {
        ...{ id: `${device}:3`, rawGroupId: GROUP, text: 'hello', senderDid: `did:zq:${device}` },
        ...{ fromMe: false, messageType: 5, ts: 1_700_000_000_003 },
        order: { l: 1_700_000_000_003, c: 2, dev: device, seq: 3 },
      },
    });
  }
});

test.each([
  ...forgeries,
  ['another device', (message: Message): Message => ({ ...message, messageId: ANCHOR })],
  ['another group', (message: Message) => ({ ...message, receiver: new Uint8Array(32) })],
  ['another sender', (message: Message) => ({ ...message, sender: hexToBytes('b2'.repeat(16)) })],
  ['no sender', (message: Message) => ({ ...message, sender: new Uint8Array(3) })],
])('a text that comes again under %s is dropped', async (_name, forge) => {
  const { topic, sending, parse } = await setUp();
  await publishGroupMessage(sending(3), 'hello');
  expect(await parse(forge(topic.last()))).toEqual({ status: 'dropped' });
  expect(await parse(topic.last())).toMatchObject({ status: 'ok' });
});

test('a text under the long id of an invented device is dropped', async () => {
  const { topic, sending, parse } = await setUp();
  const { signer, ...stamp } = sending(3);
  const invented = { ...signer, deviceIdHex: 'a1'.repeat(60_000) };
  await publishGroupMessage({ ...stamp, signer: invented }, 'hello');
  expect(await parse(topic.last())).toEqual({ status: 'dropped' });
});

test('what can not be judged yet is not lost', async () => {
  const { topic, sending, parse, accountKeyOf } = await setUp({ hasKey: false });
  await publishGroupEdit(sending(1), utf8ToBytes('edit'), ANCHOR);
  expect(await parse(topic.last())).toEqual({ status: 'held', groupId: GROUP, keyEpoch: 0 });

  accountKeyOf.mockRejectedValueOnce(new Error('offline'));
  const junk = { ...topic.last(), sender: new Uint8Array(3) };
  expect(await parse(junk)).toEqual({ status: 'dropped' });
  await expect(parse(topic.last())).rejects.toThrow('offline');
  accountKeyOf.mockResolvedValueOnce(null);
  expect(await parse(topic.last())).toEqual({ status: 'dropped' });
});

test('a receipt counts as it was signed, and only then', async () => {
  const { topic, sending, accountKeyOf } = await setUp();
  const marks = [{ deviceHex: 'b2'.repeat(16), seq: 8 }];
  await publishGroupReadReceipt(sending(5), 0, []);
  expect(topic.messages()).toEqual([]);
  await publishGroupReadReceipt(sending(5), 2, marks);

  const receipt = topic.last();
  const read = (message: Message) => parseGroupReceipt(message, accountKeyOf);
  expect(await read(stored(receipt))).toEqual({
    ...{
      groupId: GROUP,
      senderDid: `did:zq:${'a1'.repeat(16)}`,
      deviceHex: 'a1'.repeat(16),
      seq: 5,
    },
    marks,
  });
  const further = { senderDeviceId: hexToBytes('b2'.repeat(16)), watermarkSeq: 99 };
  expect(await read({ ...receipt, ackMarks: [further] })).toBeNull();
  expect(await read({ ...receipt, messageContent: new Uint8Array() })).toBeNull();
});

test('a nonce stands for its head, stays unique, and may also be any of earlier versions', () => {
  const head = { messageType: 5, messageId: ANCHOR };
  const [one, other] = [groupNonceOf(head), groupNonceOf(head)];
  expect(one).not.toEqual(other);
  expect([one, other].map((nonce) => isGroupHeadAltered(head, nonce))).toEqual([false, false]);
  expect(isGroupHeadAltered({ ...head, messageType: 15 }, one)).toBe(true);
  expect(isGroupHeadAltered(head, new Uint8Array(24).fill(9))).toBe(false);
});
