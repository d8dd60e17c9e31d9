import { beforeEach, expect, test, vi } from 'vitest';
import { configureBuild } from '@/core/build-config';
import { bodyOf, canonicalDid } from '@/lib/did';
import { stepChain } from '@/services/groups/keys/group-key-chain';
import { heldGroupKeys, putGroupKey } from '@/services/groups/keys/group-keyring';
import { isKeyDisputed, putGivenKey, putOwnersKey } from '@/services/groups/keys/unconfirmed-keys';
import { cachedGroupMembers, listMembers } from '@/services/groups/requests/group-roster';
import type { GroupMembership } from '@/services/groups/requests/group-types';
import { secretStore } from '@/services/groups/secret-store';
import { buildGroupBundle } from '@/services/groups/wire/group-bundle';
import { aSigner } from '@/services/groups/wire/group-wire-fixture';
import { encodeGroupBundle } from '@/services/wire/relay-codec';
import { newGroupId } from './group-id';
import { openGroupIncoming } from './group-message-sealing';

vi.mock('@/services/groups/requests/group-roster', () => ({
  cachedGroupMembers: vi.fn(() => []),
  listMembers: vi.fn(async () => []),
}));

const ME = canonicalDid('c3'.repeat(16));
const KEY = new Uint8Array(32).fill(7);
const { signer, accountKey } = aSigner('a1');
const sender = { did: signer.did, deviceIdHex: signer.deviceIdHex, seq: 1 };
const head = { messageId: { senderDeviceId: new Uint8Array(16), senderSeq: 1 } };

const joined = (joinedEpoch: number, source: string) =>
  ({ joinedEpoch, source }) as GroupMembership;
/** Epoch 3 began when a member was removed, so nobody has joined in it. */
const ROSTER = [joined(1, 'create'), joined(2, 'owner-add'), joined(4, 'invite-v2')];

beforeEach(() => {
  vi.restoreAllMocks();
  vi.clearAllMocks();
  vi.spyOn(console, 'warn').mockReturnValue();
});

/** A group whose first key this device holds. */
async function setUp() {
  const groupId = newGroupId();
  await putGroupKey(ME, groupId, 1, KEY);

  /** Receives a message that is encrypted with a key derived from the group's first one. */
  async function receive(epoch: number, from = sender, reader = ME) {
    const key = stepChain(KEY, 1, epoch, groupId).at(-1)?.key ?? KEY;
    const bundle = buildGroupBundle(signer, groupId, epoch, head, key, 'hi');
    return openGroupIncoming(reader, groupId, encodeGroupBundle(bundle), from, accountKey);
  }
  const epochs = async () => (await heldGroupKeys(ME, groupId)).map(({ epoch }) => epoch);
  return { groupId, receive, epochs };
}

test('somebody who was removed makes nobody take a key that they know', async () => {
  vi.mocked(cachedGroupMembers).mockReturnValue(ROSTER);
  const { receive, epochs } = await setUp();
  expect(await receive(1)).toMatchObject({ status: 'ok', text: 'hi' });
  expect(await receive(2)).toMatchObject({ status: 'ok', text: 'hi' });
  for (const keyEpoch of [3, 4, 60, 70]) {
    expect(await receive(keyEpoch)).toEqual({ status: 'held', keyEpoch });
  }
  expect(await epochs()).toEqual([1, 2]);
});

test('who has joined meanwhile is asked for once an epoch, and not for a stranger', async () => {
  vi.mocked(cachedGroupMembers).mockReturnValue([]);
  vi.mocked(listMembers).mockRejectedValueOnce(new Error('offline')).mockResolvedValue(ROSTER);
  const { receive } = await setUp();
  await expect(receive(2, { ...sender, seq: 2 })).rejects.toThrow('群消息鉴权无效');
  expect(listMembers).not.toHaveBeenCalled();

  expect((await receive(2)).status).toBe('held');
  expect((await receive(2)).status).toBe('ok');
  expect((await receive(3)).status).toBe('held');
  expect((await receive(3)).status).toBe('held');
  expect(listMembers).toHaveBeenCalledTimes(3);
});

test('what the key of a member does not open waits for that of the owner', async () => {
  const { groupId, receive } = await setUp();
  await putGivenKey(ME, groupId, { epoch: 2, key: new Uint8Array(32).fill(9) }, 'ben');
  expect(await receive(2)).toEqual({ status: 'held', keyEpoch: 2 });
  await expect(receive(2, { ...sender, seq: 2 })).rejects.toThrow();
  const [key] = stepChain(KEY, 1, 2, groupId);
  await putOwnersKey(ME, groupId, 2, key?.key ?? KEY);
  expect(await receive(2)).toMatchObject({ status: 'ok', text: 'hi' });
});

test.each([
  { text: 'a text of another member', reader: ME, giver: 'ben', isDisputed: true },
  { text: 'a text of its giver', reader: ME, giver: bodyOf(signer.did), isDisputed: false },
  { text: "the user's own text", reader: signer.did, giver: 'ben', isDisputed: false },
])('a key that does not open $text is disputed: $isDisputed', async (row) => {
  const { reader, giver, isDisputed } = row;
  const { groupId, receive } = await setUp();
  await putGivenKey(reader, groupId, { epoch: 2, key: new Uint8Array(32).fill(9) }, giver);
  expect((await receive(2, sender, reader)).status).toBe('held');
  expect(await isKeyDisputed(reader, groupId, 2)).toBe(isDisputed);
});

test('on a full disk, texts are shown or wait for their key, although no vote can be saved', async () => {
  const { groupId, receive } = await setUp();
  const [right] = stepChain(KEY, 1, 2, groupId);
  await putGivenKey(ME, groupId, { epoch: 2, key: right?.key ?? KEY }, 'ben');
  await putGivenKey(ME, groupId, { epoch: 3, key: KEY }, 'ben');
  vi.spyOn(secretStore, 'set').mockRejectedValue(new Error('disk full'));
  expect([await receive(2), await receive(3)]).toMatchObject([{ text: 'hi' }, { status: 'held' }]);
});

test('a text waits while the keys can not be read, as before the phone was first unlocked', async () => {
  const { receive } = await setUp();
  vi.spyOn(secretStore, 'get').mockRejectedValue(new Error('locked'));
  expect(await receive(1, sender, signer.did)).toEqual({ status: 'held', keyEpoch: 1 });
});

test('without stepping, a key has to come', async () => {
  vi.mocked(cachedGroupMembers).mockReturnValue(ROSTER);
  configureBuild({ GROUP_KEY_STEP: false });
  const { receive } = await setUp();
  expect(await receive(2)).toEqual({ status: 'held', keyEpoch: 2 });
  configureBuild({ GROUP_KEY_STEP: true });
});
