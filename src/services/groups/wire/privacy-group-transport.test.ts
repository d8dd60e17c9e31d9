import { bytesToHex, hexToBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { beforeEach, expect, test, vi } from 'vitest';
import { genGk, pseudonymOf } from '@/services/crypto/social-crypto';
import type { Message } from '@/services/wire/relay-codec';
import { aTopic, forgeries, GROUP, stampOf, stored } from './group-wire-fixture';
import * as wire from './privacy-group-transport';
import { openPrivacyReadReferences } from './privacy-read-payload';

const KEY = new Uint8Array(32).fill(7);
const ANCHOR = { senderDeviceId: hexToBytes('bb'.repeat(16)), senderSeq: 4 };

beforeEach(() => void vi.spyOn(console, 'warn').mockReturnValue());

function setUp() {
  const identity = genGk();
  const topic = aTopic();
  const sending = (seq: number) => ({
    ...{ transport: topic.transport, identity, groupId: GROUP, ...stampOf(seq) },
  });
  const parse = (message: Message, key: Uint8Array | null = KEY) =>
    wire.parsePrivacyGroupMessage(message, '', async () => key);
  return { identity, signPub: bytesToHex(identity.sign.publicKey), topic, sending, parse };
}

test('a text shows under its pseudonym, live and from the store', async () => {
  const { identity, signPub, topic, sending, parse } = setUp();
  await wire.publishPrivacyGroupMessage(sending(3), { keyEpoch: 2, key: KEY }, 'hello');
  for (const message of [topic.last(), stored(topic.last())]) {
    expect(await parse(message)).toMatchObject({
      status: 'ok',
      item: {
        ...{ id: `${signPub}:3`, rawGroupId: GROUP, text: 'hello', messageType: 0, fromMe: false },
        ...{ senderSignPubHex: signPub, pseudonym: pseudonymOf(GROUP, identity.sign.publicKey) },
        order: { dev: signPub.slice(0, 32), seq: 3 },
      },
    });
  }
});

test.each(forgeries)('a text that comes again under %s is dropped', async (_name, forge) => {
  const { topic, sending, parse } = setUp();
  const sealing = { keyEpoch: 2, key: KEY };
  await wire.publishPrivacyGroupMessage(sending(3), sealing, 'hello');
  expect(await parse(forge(topic.last()))).toEqual({ status: 'dropped' });
  await wire.publishPrivacyGroupEdit(sending(4), sealing, utf8ToBytes('edit'), ANCHOR);
  expect(await parse(forge(topic.last()))).toEqual({ status: 'dropped' });
});

test('a text without its key waits, unless one can be derived that opens it', async () => {
  const { topic, sending, parse } = setUp();
  await wire.publishPrivacyGroupMessage(sending(3), { keyEpoch: 2, key: KEY }, 'hello');
  expect(await parse(topic.last(), null)).toEqual({ status: 'held', groupId: GROUP, keyEpoch: 2 });
  expect(await parse(topic.last(), new Uint8Array(32))).toEqual({ status: 'dropped' });

  const candidates = [new Uint8Array(32), KEY];
  const adopted = await wire.parsePrivacyGroupMessage(
    ...([topic.last(), '', async () => null] as const),
    async (_groupId, _epoch, proof) => candidates.find(proof) ?? null,
  );
  expect(adopted).toMatchObject({ item: { text: 'hello' } });
});

test('receipts, key requests and texts are told apart', async () => {
  const { signPub, topic, sending } = setUp();
  const kindOf = (message: Message) => {
    if (wire.parsePrivacyReadReceipt(message)) return 'receipt';
    return wire.parsePrivacyKeyReq(message) ? 'request' : 'other';
  };
  await wire.publishPrivacyKeyReq(sending(1));
  expect(wire.parsePrivacyKeyReq(topic.last())).toEqual({ gid: GROUP, signPubHex: signPub });
  await wire.publishPrivacyReadReceipt(sending(2), []);
  await wire.publishPrivacyGroupMessage(sending(3), { keyEpoch: 2, key: KEY }, 'hello');
  const kinds = topic.messages().map(kindOf);
  expect(kinds).toEqual(['request', 'receipt', 'other']);
  expect(topic.messages().map((message) => kindOf(forgeries[0][1](message)))).toEqual(
    kinds.map(() => 'other'),
  );
});

test('a receipt tells the group exactly what was read, and others only how far', async () => {
  const { signPub, topic, sending } = setUp();
  const marks = [{ signPubHex: signPub, seq: 2 ** 33 + 5 }];
  const references = ['ab'.repeat(32), 'cd'.repeat(32)];
  const exact = { key: KEY, epoch: 3, references };
  await wire.publishPrivacyReadReceipt(sending(2), marks, exact);

  const receipt = wire.parsePrivacyReadReceipt(stored(topic.last()));
  expect(receipt).toMatchObject({ gid: GROUP, marks, exact: { epoch: 3 } });
  expect(receipt && openPrivacyReadReferences(receipt, KEY)).toEqual(references);
  expect(() => receipt && openPrivacyReadReferences(receipt, new Uint8Array(32))).toThrow();
});

test('a key reaches those that it is sealed for', async () => {
  const { identity, topic, sending } = setUp();
  const [ben, eve] = [genGk(), genGk()];
  const newKey = new Uint8Array(32).fill(9);
  await wire.publishKeyUpdate(sending(1), { keyEpoch: 4, key: newKey }, [ben.box.publicKey]);

  const claim = (member: typeof ben, signer: typeof ben) =>
    wire.claimKeyUpdate(topic.last(), member.box, signer.sign.publicKey);
  expect(claim(ben, identity)).toEqual({ status: 'ok', groupId: GROUP, keyEpoch: 4, key: newKey });
  expect(claim(eve, identity)).toEqual({ status: 'not-recipient', groupId: GROUP, keyEpoch: 4 });
  expect(claim(ben, eve)).toEqual({ status: 'invalid' });
});
