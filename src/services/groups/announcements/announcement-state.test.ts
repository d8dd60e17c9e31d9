import { expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { memorySecrets } from '@/services/groups/secret-store-fixture';
import { createAnnouncementState } from './create-announcement-state';

const BODY = '11'.repeat(16);
const DID = canonicalDid(BODY);
const OTHER = canonicalDid('22'.repeat(16));
const GROUP = '00112233445566778899aabbccddeeff';
const SEEN = `ann-seen.${BODY}.${GROUP}`;
const DIGEST_OF_A = 'e1399de64f7842bf65bd008116f69a01e82f2d0aff06a325a1db3790b95d1a0b';

const saying = (text: string, metaVersion: number) => ({
  hasEnc: true,
  plain: { text, by: DID, at: 1 },
  metaVersion,
});

function setUp(seen?: string) {
  const { store, entries } = memorySecrets();
  if (seen !== undefined) entries.set(SEEN, seen);
  const state = createAnnouncementState(store);
  state.bindAnnouncementAccount(DID);
  const changed = vi.fn();
  state.subscribeAnnouncements(changed);
  const banner = () => state.getAnnouncementBannerId(DID, GROUP);
  return { ...state, store, entries, changed, banner };
}

test('a new text has a banner until it was seen', async () => {
  const state = setUp();
  state.setAnnouncement(GROUP, saying('A', 1), DID);
  await state.hydrateAnnouncementSeen(DID, GROUP);
  expect(state.banner()).toBe(`1.${DIGEST_OF_A}`);

  expect(await state.markAnnouncementBodySeen(DID, GROUP, `1.${DIGEST_OF_A}`)).toBe(true);
  expect(state.banner()).toBeNull();
  const saved = `{"digest":"${DIGEST_OF_A}","revision":1,"seenDigest":"${DIGEST_OF_A}"}`;
  expect(state.entries.get(SEEN)).toBe(saved);

  state.setAnnouncement(GROUP, saying('B', 2), DID);
  expect(state.banner()).toMatch(/^2\./);
  expect(await state.markAnnouncementBodySeen(DID, GROUP, `1.${DIGEST_OF_A}`)).toBe(false);

  state.setAnnouncement(GROUP, { hasEnc: true, plain: null, metaVersion: 3 }, DID);
  expect(state.banner()).toMatch(/^2\./);
  state.setAnnouncement(GROUP, { hasEnc: false, plain: null, metaVersion: 4 }, DID);
  expect(state.banner()).toBeNull();
  state.setAnnouncement(GROUP, saying('B', 5), DID);
  expect(state.banner()).toMatch(/^4\./);
});

test.each([
  { name: 'that version was seen', stored: '7', version: 7, banner: false },
  { name: 'an earlier version was seen', stored: '7', version: 8, banner: true },
  { name: 'a later version was seen', stored: '7', version: 6, banner: false },
  { name: 'the entry is damaged', stored: '{"digest":"AB"}', version: 1, banner: true },
])('on an older entry: $name', async ({ stored, version, banner }) => {
  vi.spyOn(console, 'warn').mockClear().mockReturnValue();
  const state = setUp(stored);
  await state.hydrateAnnouncementSeen(DID, GROUP);
  state.setAnnouncement(GROUP, saying('A', version), DID);
  expect(state.banner() !== null).toBe(banner);
});

test('an older read never wins, and nobody is told when nothing changes', () => {
  const state = setUp();
  state.setAnnouncement(GROUP, saying('A', 5), DID);
  state.setAnnouncement(GROUP, saying('old', 4), DID);
  state.setAnnouncement(GROUP, saying('A', 5), DID);
  expect(state.getAnnouncement(GROUP)).toEqual(saying('A', 5));
  expect(state.changed).toHaveBeenCalledTimes(1);
});

test('belongs to one identity, and to nobody after a sign-out', async () => {
  const state = setUp();
  state.setAnnouncement(GROUP, saying('A', 1), OTHER);
  expect(state.getAnnouncement(GROUP).hasEnc).toBe(false);

  state.clearAnnouncementsInMemory();
  state.setAnnouncement(GROUP, saying('A', 1), DID);
  await state.hydrateAnnouncementSeen(DID, GROUP);
  expect(state.getAnnouncement(GROUP).hasEnc).toBe(false);
  expect(state.store.get).not.toHaveBeenCalled();

  state.bindAnnouncementAccount(OTHER);
  state.setAnnouncement(GROUP, saying('A', 1), OTHER);
  expect(state.getAnnouncement(GROUP).plain?.text).toBe('A');
});

test('a group that goes while its entry is read leaves nothing behind', async () => {
  const state = setUp('7');
  await state.changeAnnouncementKeys(DID, GROUP, () => [{ epoch: 1, key: new Uint8Array(32) }]);
  state.setAnnouncement(GROUP, saying('A', 8), DID);
  const loading = state.hydrateAnnouncementSeen(DID, GROUP);
  await state.clearAnnouncement(DID, GROUP);
  await loading;
  expect(state.entries.size).toBe(0);
  expect(state.banner()).toBeNull();
});

test('keeps announcement keys beside one of an earlier version, and takes no damaged ones', async () => {
  vi.spyOn(console, 'warn').mockClear().mockReturnValue();
  const state = setUp();
  const [old, key] = [4, 5].map((epoch) => ({ epoch, key: new Uint8Array(32).fill(0xab) }));
  if (!old || !key) throw new Error();
  const entry = `ann-key.${BODY}.${GROUP}`;
  state.entries.set(entry, `{"e":4,"k":"${'ab'.repeat(32)}"}`);
  await state.changeAnnouncementKeys(DID, GROUP, (keys) => [...keys, key]);
  expect(await state.getAnnouncementKeys(DID, GROUP)).toEqual([old, key]);

  for (const damaged of [`{"e":4,"k":"${'AB'.repeat(32)}"}`, 'null', '{']) {
    state.entries.set(entry, [damaged, state.entries.get(entry)].join('\n'));
  }
  expect(await state.getAnnouncementKeys(DID, GROUP)).toEqual([old, key]);
  state.store.get.mockRejectedValueOnce(new Error('locked'));
  await expect(state.changeAnnouncementKeys(DID, GROUP, () => [])).rejects.toThrow('locked');
  expect(await state.getAnnouncementKeys(DID, GROUP)).toEqual([old, key]);
});
