import { expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { sealGroupText } from '@/services/crypto/social-crypto';
import { announcementKey } from '@/services/groups/keys/group-key-chain';
import { memorySecrets } from '@/services/groups/secret-store-fixture';
import { bytesToB64 } from '@/services/store/bytes';
import {
  encodeAnnouncePlain,
  openAnnouncement,
  packAnnounceEnc,
  sealAnnouncement,
  unpackAnnounceEnc,
} from './announcement-envelope';
import { type AnnouncedRecord, createAnnouncementReader } from './announcement-reader';
import { createAnnouncementService } from './create-announcement-service';
import { createAnnouncementState } from './create-announcement-state';

const BODY = '11'.repeat(16);
const DID = canonicalDid(BODY);
const GROUP = '00112233445566778899aabbccddeeff';
const PLAIN = { text: 'Meeting at nine', by: BODY, at: 5 };
const keyOf = (epoch: number) => new Uint8Array(32).fill(epoch + 1);
const sealed = (epoch: number) => sealAnnouncement(keyOf(epoch), epoch, GROUP, PLAIN);

vi.spyOn(console, 'warn').mockReturnValue();
vi.spyOn(console, 'log').mockReturnValue();

/** A member who has the group keys of these epochs. `enc` is the group's encrypted announcement. */
function setUp(epochs: number[], enc?: Uint8Array) {
  const state = createAnnouncementState(memorySecrets().store);
  const ring = new Map(epochs.map((epoch) => [epoch, keyOf(epoch)]));
  const loadGroupKeyRing = async () => ring;
  const reader = createAnnouncementReader({ announcements: state, loadGroupKeyRing });
  let record: AnnouncedRecord = { announcementEnc: enc && bytesToB64(enc), metaVersion: 3 };
  const store = (next: Uint8Array) => {
    record = { announcementEnc: bytesToB64(next), metaVersion: (record.metaVersion ?? 0) + 1 };
  };
  const updateGroupMeta = vi.fn(async (_group: string, change: { announcementEnc: string }) => {
    record = { ...change, metaVersion: 4 };
  });
  const getGroup = vi.fn(async () => record);
  const service = createAnnouncementService({
    ...{ loadGroupKeyRing, getAnnouncement: state.getAnnouncement, updateGroupMeta },
    applyAnnouncement: reader.applyAnnouncement,
    getGroup,
    getPrivacyGroup: async () => null,
    updatePrivacyGroupMeta: async () => {},
  });
  const look = () => service.refreshAnnouncement(DID, GROUP, false);
  const sealOf = () => unpackAnnounceEnc(state.getAnnouncement(GROUP).envelope ?? new Uint8Array());
  const share = () => reader.announcementKeyToShare(DID, GROUP);
  const take = (epoch: number, key: Uint8Array) =>
    reader.holdAnnouncementKey(DID, GROUP, { epoch, key });
  return {
    ...{ ...service, ring, store, look, share, take, sealOf, getGroup, updateGroupMeta },
    text: () => textOf(state),
  };
}

const textOf = ({ getAnnouncement }: ReturnType<typeof createAnnouncementState>) =>
  getAnnouncement(GROUP).plain?.text;

test('an envelope opens only for its group and epoch', () => {
  const envelope = sealed(4);
  const open = (bytes: Uint8Array, group = GROUP) => openAnnouncement(bytes, group, () => keyOf(4));
  expect(open(envelope)).toEqual(PLAIN);
  expect(open(envelope, 'ff'.repeat(16))).toBeNull();
  for (const place of [0, 8, 60]) {
    expect(open(envelope.map((byte, at) => (at === place ? byte ^ 1 : byte)))).toBeNull();
  }
  expect(open(envelope.subarray(0, 48))).toBeNull();
});

test('newcomers read the announcement with the key that members pass on', async () => {
  const member = setUp([4], sealed(4));
  expect(await member.share()).toBeNull();
  await member.look();
  expect(await member.share()).toEqual({ epoch: 4, key: announcementKey(keyOf(4), GROUP, 4) });
});

const rightKey = (epoch: number) => announcementKey(keyOf(epoch), GROUP, epoch);

test.for<{ name: string; keys: [epoch: number, key: Uint8Array][] }>([
  {
    name: 'after one that is out of date',
    keys: [
      [3, rightKey(3)],
      [4, rightKey(4)],
    ],
  },
  {
    name: 'before one that is out of date',
    keys: [
      [4, rightKey(4)],
      [3, rightKey(3)],
    ],
  },
  {
    name: 'after false ones',
    keys: [
      [4, keyOf(9)],
      [99, keyOf(9)],
      [4, rightKey(4)],
    ],
  },
  {
    name: 'before false ones',
    keys: [
      [4, rightKey(4)],
      [4, keyOf(9)],
      [99, keyOf(9)],
    ],
  },
])('the right key counts when it comes $name, and the store is away', async ({ keys }) => {
  const newcomer = setUp([7], sealed(3));
  await newcomer.look();
  newcomer.store(sealed(4));
  newcomer.getGroup.mockRejectedValueOnce(new Error('offline'));
  for (const key of keys) expect(await newcomer.take(...key)).toBe(true);
  await newcomer.look();
  expect(newcomer.text()).toBeUndefined();
  await newcomer.look();
  expect(newcomer.text()).toBe(PLAIN.text);
  expect(await newcomer.share()).toEqual({ epoch: 4, key: rightKey(4) });

  // Many false keys must not push out the right one, and the next right key may come before the
  // announcement that it decrypts.
  for (let epoch = 20; epoch < 40; epoch += 1) await newcomer.take(epoch, keyOf(9));
  expect(await newcomer.share()).toEqual({ epoch: 4, key: rightKey(4) });
  await newcomer.take(5, rightKey(5));
  newcomer.store(sealed(5));
  await newcomer.look();
  expect(await newcomer.share()).toEqual({ epoch: 5, key: rightKey(5) });
});

test('the owner writes and takes away', async () => {
  const owner = setUp([1, 2]);
  const write = (text: string) =>
    owner.writeAnnouncement({ selfDid: DID, groupId: GROUP, isPrivacy: false, text });
  await write(' Hello ');
  expect([owner.text(), owner.sealOf()?.ver]).toEqual(['Hello', 2]);
  await write('  ');
  expect([owner.text(), owner.sealOf()]).toEqual([undefined, null]);
  owner.ring.clear();
  await expect(write('Hello')).rejects.toThrow('群钥');
});

test('a new group key seals the announcement anew, once', async () => {
  const owner = setUp([4, 5], sealed(4));
  await owner.resealAnnouncementIfNeeded(DID, GROUP, false);
  await owner.resealAnnouncementIfNeeded(DID, GROUP, false);
  expect(owner.updateGroupMeta).toHaveBeenCalledOnce();
  expect([owner.sealOf()?.keyEpoch, owner.text()]).toEqual([5, PLAIN.text]);
});

test('an outage brings no old text back', async () => {
  const owner = setUp([4, 5], sealed(4));
  await owner.look();
  owner.getGroup.mockRejectedValue(new Error('offline'));
  await owner.resealAnnouncementIfNeeded(DID, GROUP, false);
  expect(owner.updateGroupMeta).not.toHaveBeenCalled();
});

test('an announcement of the first version becomes readable for newcomers', async () => {
  const first = sealGroupText(keyOf(4), encodeAnnouncePlain(PLAIN), GROUP, 4);
  const group = setUp([4], packAnnounceEnc(4, first.nonce, first.ciphertext, 1));
  const ready = (isOwner: boolean) =>
    group.readyAnnouncement(DID, GROUP, { isPrivacy: false, isOwner });
  await ready(false);
  expect([group.text(), await group.share()]).toEqual([PLAIN.text, null]);
  await ready(true);
  await ready(true);
  expect(group.updateGroupMeta).toHaveBeenCalledOnce();
  expect([group.text(), await group.share()]).toEqual([PLAIN.text, { epoch: 4, key: rightKey(4) }]);
});
