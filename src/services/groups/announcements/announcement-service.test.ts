import { expect, test, vi } from 'vitest';
import { sealGroupText } from '@/services/crypto/social-crypto';
import { announcementKey } from '@/services/groups/keys/group-key-chain';
import { memorySecrets } from '@/services/groups/secret-store-fixture';
import { bytesToB64 } from '@/services/store/bytes';
import {
  encodeAnnouncePlain,
  openAnnouncement,
  packAnnounceEnc,
  sealAnnouncement,
} from './announcement-envelope';
import { type AnnouncedRecord, createAnnouncementReader } from './announcement-reader';
import { createAnnouncementService } from './create-announcement-service';
import { createAnnouncementState } from './create-announcement-state';

const BODY = '11'.repeat(16);
const DID = `did:zq:${BODY}`;
const GROUP = '00112233445566778899aabbccddeeff';
const PLAIN = { text: 'Meeting at nine', by: BODY, at: 5 };
const keyOf = (epoch: number) => new Uint8Array(32).fill(epoch + 1);
const sealed = (epoch: number) => sealAnnouncement(keyOf(epoch), epoch, GROUP, PLAIN);

vi.spyOn(console, 'warn').mockReturnValue();
vi.spyOn(console, 'log').mockReturnValue();

/** A member with the group keys of these epochs. */
function setUp(epochs: number[], enc?: Uint8Array) {
  const state = createAnnouncementState(memorySecrets().store);
  const ring = new Map(epochs.map((epoch) => [epoch, keyOf(epoch)]));
  const loadGroupKeyRing = async () => ring;
  const reader = createAnnouncementReader({ announcements: state, loadGroupKeyRing });
  let record: AnnouncedRecord = { announcementEnc: enc && bytesToB64(enc), metaVersion: 3 };
  const updateGroupMeta = vi.fn(async (_group: string, change: { announcementEnc: string }) => {
    record = { ...change, metaVersion: 4 };
  });
  const getGroup = vi.fn(async () => record);
  const service = createAnnouncementService({
    ...{ reader, loadGroupKeyRing, getAnnouncement: state.getAnnouncement, updateGroupMeta },
    getGroup,
    getPrivacyGroup: async () => null,
    updatePrivacyGroupMeta: async () => {},
  });
  const apply = () => reader.applyAnnouncement(DID, GROUP, record);
  return { ...service, reader, ring, apply, getGroup, updateGroupMeta, text: () => textOf(state) };
}

const textOf = ({ getAnnouncement }: ReturnType<typeof createAnnouncementState>) =>
  getAnnouncement(GROUP).plain?.text;

test('an envelope opens only for its group and epoch', () => {
  const envelope = sealed(4);
  const open = (bytes: Uint8Array, group = GROUP) => openAnnouncement(bytes, group, () => keyOf(4));
  expect(open(envelope)).toEqual(PLAIN);
  expect(open(envelope, 'ff'.repeat(16))).toBeNull();
  for (const [place, byte] of [
    [0, 3],
    [8, 5],
    [60, 0],
  ] as const) {
    expect(open(Uint8Array.from(envelope).fill(byte, place, place + 1))).toBeNull();
  }
  expect(open(envelope.subarray(0, 48))).toBeNull();
});

test('newcomers read the announcement with the key that members pass on', async () => {
  const member = setUp([4], sealed(4));
  expect(await member.apply()).toBe(4);
  const share = await member.reader.announcementKeyToShare(DID, GROUP);
  expect(share).toEqual({ epoch: 4, key: announcementKey(keyOf(4), GROUP, 4) });

  const newcomer = setUp([7], sealed(4));
  expect([await newcomer.apply(), newcomer.text()]).toEqual([4, undefined]);
  const accept = (epoch: number, key = share?.key ?? new Uint8Array()) =>
    newcomer.reader.acceptAnnouncementKey(DID, GROUP, epoch, key);
  expect([await accept(3), await accept(4, keyOf(4)), await accept(4)]).toEqual([
    ...[false, false, true],
  ]);
  await newcomer.apply();
  expect(newcomer.text()).toBe(PLAIN.text);
});

test('the owner writes and takes away', async () => {
  const owner = setUp([1, 2]);
  const write = (text: string) =>
    owner.writeAnnouncement({ selfDid: DID, groupId: GROUP, isPrivacy: false, text });
  await write(' Hello ');
  expect([owner.text(), owner.reader.announcementEnvelopeVersion(GROUP)]).toEqual(['Hello', 2]);
  await write('  ');
  expect([owner.text(), owner.reader.announcementEnvelopeVersion(GROUP)]).toEqual([undefined, 0]);
  owner.ring.clear();
  await expect(write('Hello')).rejects.toThrow('群钥');
});

test('a new group key seals the announcement anew, once', async () => {
  const owner = setUp([4, 5], sealed(4));
  await owner.resealAnnouncementIfNeeded(DID, GROUP, false);
  await owner.resealAnnouncementIfNeeded(DID, GROUP, false);
  expect(owner.updateGroupMeta).toHaveBeenCalledOnce();
  expect([await owner.apply(), owner.text()]).toEqual([5, PLAIN.text]);
});

test('an outage brings no old text back', async () => {
  const owner = setUp([4, 5], sealed(4));
  await owner.apply();
  owner.getGroup.mockRejectedValue(new Error('offline'));
  await owner.resealAnnouncementIfNeeded(DID, GROUP, false);
  expect(owner.updateGroupMeta).not.toHaveBeenCalled();
});

test('an announcement of the first version becomes readable for newcomers', async () => {
  const first = sealGroupText(keyOf(4), encodeAnnouncePlain(PLAIN), GROUP, 4);
  const owner = setUp([4], packAnnounceEnc(4, first.nonce, first.ciphertext, 1));
  await owner.upgradeLegacyAnnouncement(DID, GROUP, false);
  await owner.upgradeLegacyAnnouncement(DID, GROUP, false);
  expect(owner.updateGroupMeta).toHaveBeenCalledOnce();
  expect([owner.text(), owner.reader.announcementEnvelopeVersion(GROUP)]).toEqual([PLAIN.text, 2]);
});
