import { bytesToHex } from '@noble/hashes/utils.js';
import { beforeEach, expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { CodedError } from '@/lib/errors';
import type { ChatMessage } from '@/services/chat/chat-records';
import { genGk } from '@/services/crypto/social-crypto';
import { stepChain } from '@/services/groups/keys/group-key-chain';
import { heldGroupKeys, putGroupKey } from '@/services/groups/keys/group-keyring';
import { newGroupId } from '@/services/groups/normal/group-id';
import { putGk } from '@/services/groups/privacy/privacy-gk';
import type { PrivacyGroupMember } from '@/services/groups/requests/group-types';
import {
  cachedPrivacyRoster,
  getPrivacyRoster,
} from '@/services/groups/requests/privacy-group-roster';
import { aTopic, stampOf } from '@/services/groups/wire/group-wire-fixture';
import * as wire from '@/services/groups/wire/privacy-group-transport';
import { createPrivacyIntake } from './privacy-intake';

vi.mock('@/services/groups/requests/privacy-group-roster', () => ({
  cachedPrivacyRoster: vi.fn(() => []),
  getPrivacyRoster: vi.fn(async () => ({ count: 0, members: [] })),
}));

const ME = canonicalDid('c3'.repeat(16));
const KEY = new Uint8Array(32).fill(7);
const [own, ben, cat, eve] = [genGk(), genGk(), genGk(), genGk()];
const hexOf = ({ sign }: typeof own) => bytesToHex(sign.publicKey);

beforeEach(() => {
  vi.clearAllMocks();
  vi.spyOn(console, 'warn').mockReturnValue();
});

const member = (identity: typeof own, joinedEpoch: number, status = 'active') =>
  ({ signPub: hexOf(identity), joinedEpoch, status }) as PrivacyGroupMember;

/**
 * Ben joined at epoch 2. Cat joined at 4 and has left since. In between, somebody was removed. Eve
 * is a stranger.
 */
async function setUp() {
  const groupId = newGroupId();
  await putGk(ME, groupId, own);
  await putGroupKey(ME, groupId, 1, KEY);
  const members = [member(own, 1), member(ben, 2), member(cat, 4, 'left')];
  vi.mocked(cachedPrivacyRoster).mockReturnValue(members);
  vi.mocked(getPrivacyRoster).mockResolvedValue({ count: 2, members });

  const texts: string[] = [];
  const messages: Partial<ChatMessage>[] = [];
  const markGroupSentRead = vi.fn();
  const keys = {
    answerPrivacyKeyReq: vi.fn(),
    claimPrivacyKeyUpdate: vi.fn(async () => 'wait' as const),
    noteMissingPrivacyKey: vi.fn(async () => true),
    noteStoredKeyUpdate() {},
    takePrivacyAnnouncementKey: vi.fn(async () => {}),
  };
  const session = { did: ME };
  const intake = createPrivacyIntake({
    account: { session: () => session, sameAccount: () => true },
    chats: {
      appendIncomingGroupMessage: (_groupId: string, { text }: { text: string }) =>
        void texts.push(text),
      conversationIdForGroup: () => 'c1',
      getConversation: () => ({ messages }),
      flushOutboxForGroup: async () => {},
      markGroupSentRead,
    },
    groupStore: { getMyGroup: () => ({ role: 'member' }), setGroupRecovering() {} },
    keys,
  } as never);
  const to = { session, groupId, identity: own } as never;

  const topic = aTopic();
  let seq = 0;
  const sendingOf = (identity: typeof own) => {
    seq += 1;
    return { transport: topic.transport, identity, groupId, ...stampOf(seq) };
  };
  return {
    ...{ texts, messages, markGroupSentRead, keys, reader: intake.readerOf(to) },
    hear: (message: Parameters<typeof intake.takeLive>[0]) => intake.takeLive(message, to),
    draw: (epoch: number) =>
      putGroupKey(
        ME,
        groupId,
        epoch,
        KEY.map((byte) => byte + epoch),
      ),
    epochs: async () => (await heldGroupKeys(ME, groupId)).map(({ epoch }) => epoch),
    /**
     * Writes a message that is encrypted with the key of `keyEpoch`, which is derived from the key
     * of epoch 1.
     */
    async write(identity: typeof own, text: string, keyEpoch = 1) {
      const key = stepChain(KEY, 1, keyEpoch, groupId).at(-1)?.key ?? KEY;
      await wire.publishPrivacyGroupMessage(sendingOf(identity), { keyEpoch, key }, text);
      return topic.last();
    },
    async read(identity: typeof own, first: Uint8Array, epoch = 1) {
      const marks = [{ signPubHex: hexOf(own), seq: 5 }];
      const key = stepChain(first, 1, epoch, groupId).at(-1)?.key ?? first;
      const exact = { key, epoch, references: ['ab'.repeat(32)] };
      await wire.publishPrivacyReadReceipt(sendingOf(identity), marks, exact);
      return topic.last();
    },
    async askForKeys(identity: typeof own) {
      await wire.publishPrivacyKeyReq(sendingOf(identity));
      return topic.last();
    },
    async giveKey(identity: typeof own, keyEpoch: number) {
      const sealing = { keyEpoch, key: KEY };
      await wire.publishKeyUpdate(sendingOf(identity), sealing, [own.box.publicKey]);
      return topic.last();
    },
  };
}

test('only members are heard, and former ones only through the store', async () => {
  const { texts, write, hear, reader } = await setUp();
  expect(await hear(await write(ben, 'from Ben'))).toBe('taken');
  for (const identity of [cat, eve]) expect(await hear(await write(identity, 'psst'))).toBe('ask');
  for (const identity of [cat, eve]) await reader.process(await write(identity, hexOf(identity)));
  expect(texts).toEqual(['from Ben', hexOf(cat)]);
});

test('whoever was removed while the app was closed still reads what was said before', async () => {
  const { texts, write, reader } = await setUp();
  vi.mocked(cachedPrivacyRoster).mockReturnValue([]);
  vi.mocked(getPrivacyRoster).mockRejectedValue(new CodedError('ERR_NOT_MEMBER'));
  await reader.process(await write(ben, 'see you'));
  expect(texts).toEqual(['see you']);
});

test('a key follows from a held one only over epochs that somebody began by joining', async () => {
  const { texts, write, hear, reader, epochs, keys } = await setUp();
  await hear(await write(ben, 'stepped', 2));
  expect([texts, await epochs()]).toEqual([['stepped'], [1, 2]]);
  for (const epoch of [3, 4, 70]) {
    expect(await reader.process(await write(ben, 'removed', epoch))).toEqual({ held: epoch });
  }
  expect([texts, await epochs()]).toEqual([['stepped'], [1, 2]]);

  keys.noteMissingPrivacyKey.mockResolvedValue(false);
  const doubt = { sender: hexOf(ben), word: { epoch: 1000 } };
  expect(await reader.process(await write(ben, 'from nowhere', 1000))).toEqual({ doubt });
  expect(await reader.isStillSaid(doubt)).toBe(true);
  keys.noteMissingPrivacyKey.mockResolvedValue(true);
  expect(await reader.isStillSaid(doubt)).toBe(false);
});

test('what a newcomer wrote opens also after the next key, drawn anew, came first', async () => {
  const { texts, write, hear, draw, epochs } = await setUp();
  await draw(3);
  await hear(await write(ben, 'stepped', 2));
  expect([texts, await epochs()]).toEqual([['stepped'], [1, 2, 3]]);
});

test('a stranger makes nobody look for a key', async () => {
  const { write, hear, reader, keys } = await setUp();
  for (const take of [hear, reader.process]) await take(await write(eve, 'psst', 9));
  expect(keys.noteMissingPrivacyKey).not.toHaveBeenCalled();
});

test('a receipt counts when it is by a member and opens, and never holds up the others', async () => {
  const { markGroupSentRead, read, reader, hear } = await setUp();
  const noKey = new Uint8Array(32);
  for (const receipt of [await read(eve, KEY), await read(ben, noKey), await read(ben, KEY, 3)]) {
    expect(await reader.process(receipt)).not.toHaveProperty('held');
    await hear(receipt);
  }
  expect(markGroupSentRead).not.toHaveBeenCalled();
  // The second epoch began because somebody joined, so its key can be derived from `KEY`.
  for (const epoch of [1, 2]) await hear(await read(ben, KEY, epoch));
  const read5 = [[{ deviceHex: hexOf(own), seq: 5 }], ['ab'.repeat(32)]];
  expect(markGroupSentRead.mock.calls.map(([, ...given]) => given)).toEqual([read5, read5]);
});

test('keys, and the wish for them, go to whoever looks after them', async () => {
  const { askForKeys, giveKey, hear, reader, keys } = await setUp();
  // Eve isn't on the list of members that this device has. So her request has to be fetched from
  // the store, which checks who may write to the group.
  expect(await hear(await askForKeys(eve))).toBe('ask');
  expect(await reader.process(await askForKeys(ben))).toBe('done');
  expect(keys.answerPrivacyKeyReq.mock.calls.map(([, , isLive]) => isLive)).toEqual([true, false]);
  expect(await reader.process(await giveKey(ben, 5))).toEqual({ held: 5 });
  expect(await reader.process(await giveKey(ben, 1))).toBe('done');
});

test('whoever writes with a false key is given the right one', async () => {
  const { texts, write, draw, reader, keys } = await setUp();
  await draw(2);
  const message = await write(ben, 'with the key that follows from the first', 2);
  expect(await reader.process(message)).toBe('done');
  const request = { gid: expect.any(String), signPubHex: hexOf(ben) };
  expect([texts, keys.answerPrivacyKeyReq.mock.calls]).toEqual([[], [[message, request, true]]]);
});
