import { expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { CodedError } from '@/lib/errors';
import { ServiceError } from '@/services/http/service-error';
import { didNamed } from '../../../test/did-named';
import type { ConvPref } from './conv-prefs/conv-pref-requests';
import { groupSessionId } from './conv-prefs/conv-session-id';
import { createGroupDescriptionRemote } from './create-group-description-remote';
import { createGroupNotes } from './create-group-notes';

const ME = canonicalDid('00112233445566778899aabbccddeeff');
const GROUP = 'ff'.repeat(16);
const KEY = `group-note.${ME.slice(7)}.${GROUP}`;

type Store = { held?: ConvPref };

/** Creates a phone. Phones with the same `store` are devices of the same identity. */
function setUp(store: Store = {}, secure = new Map<string, string>()) {
  vi.spyOn(console, 'warn').mockReturnValue();
  const putConvPref = vi.fn(async (next: ConvPref) => {
    if (next.version <= (store.held?.version ?? 0)) {
      throw new ServiceError('FAILED_PRECONDITION', '', 400);
    }
    store.held = next;
  });
  const notifyPrefCommitted = vi.fn(async () => {});
  const secureSet = vi.fn(async (key: string, text: string) => void secure.set(key, text));
  const notes = createGroupNotes({
    secureGet: async (key) => secure.get(key) ?? null,
    secureSet,
    secureRemove: async (key) => void secure.delete(key),
    remote: createGroupDescriptionRemote({
      getConvPref: async () => ({ pref: store.held, found: store.held !== undefined }),
      putConvPref,
      loadRemarkPdk: async () => new Uint8Array(32),
      serverTimeNow: () => 1,
      notifyPrefCommitted,
    }),
  });
  const shown = () => notes.getGroupNote(GROUP, ME);
  return { ...{ ...notes, shown, store, secure, secureSet, putConvPref, notifyPrefCommitted } };
}

const settled = (phone: ReturnType<typeof setUp>) =>
  vi.waitFor(() => expect(phone.secure.get(`${KEY}.sync`)).toContain('"pending":false'));

test('a note is cut, sealed and shown on the other devices, also when it is emptied', async () => {
  const phone = setUp();
  await phone.setGroupNote(ME, GROUP, ` ${'a'.repeat(199)}😀`);
  expect(phone.shown()).toBe('a'.repeat(199));
  await settled(phone);
  await phone.setGroupNote(ME, GROUP, 'a'.repeat(199));
  expect(phone.putConvPref).toHaveBeenCalledOnce();
  expect(phone.notifyPrefCommitted).toHaveBeenCalledExactlyOnceWith(ME);
  expect(atob(phone.store.held?.encryptedGroupDescription ?? '')).not.toContain('aaaa');

  const other = setUp(phone.store);
  await other.hydrateGroupNote(ME, GROUP);
  await vi.waitFor(() => expect(other.shown()).toBe('a'.repeat(199)));
  expect(other.getGroupNote(GROUP, didNamed('other'))).toBe('');

  await phone.setGroupNote(ME, GROUP, '');
  await vi.waitFor(() => expect(phone.store.held?.encryptedGroupDescription).toBe(''));
  await other.applyGroupNotePrefs(ME, [phone.store.held as ConvPref]);
  expect(other.shown()).toBe('');
});

test('what the store did not learn is sent after the next start', async () => {
  const phone = setUp();
  phone.putConvPref.mockRejectedValue(new CodedError('ERR_NETWORK'));
  await phone.setGroupNote(ME, GROUP, 'Bring the tent');
  await vi.waitFor(() => expect(phone.putConvPref).toHaveBeenCalled());

  const restarted = setUp(phone.store, phone.secure);
  await restarted.resumePendingGroupNotes(ME, ['00'.repeat(16), GROUP]);
  await settled(restarted);
  expect(phone.store.held).toMatchObject({ version: 1, sessionAddr: groupSessionId(GROUP) });
});

test('a write that came too late keeps what another device has changed', async () => {
  const phone = setUp();
  await phone.setGroupNote(ME, GROUP, 'one');
  await settled(phone);
  const held = phone.store.held as ConvPref;
  phone.putConvPref.mockImplementationOnce(async () => {
    phone.store.held = { ...held, pinned: true, version: 5 };
    throw new ServiceError('ERR_STALE_VERSION', '', 412);
  });
  await phone.setGroupNote(ME, GROUP, 'two');
  await settled(phone);
  expect(phone.store.held).toMatchObject({ pinned: true, version: 6 });
});

test.each([
  ['is sent when the store has no record', undefined, 1],
  ['stays when the record has no note', { version: 3 }, 3],
])('a note from before other devices got to see it %s', async (_, record, version) => {
  const held = record && ({ sessionAddr: groupSessionId(GROUP), ...record } as ConvPref);
  const phone = setUp({ held }, new Map([[KEY, 'old']]));
  await phone.hydrateGroupNote(ME, GROUP);
  await phone.applyGroupNotePrefs(ME, held ? [held] : []);
  await vi.waitFor(() => expect(phone.store.held?.version).toBe(version));
  expect(phone.shown()).toBe('old');
});

test('a confirmed write is shown once it is saved, and fails when it can not be', async () => {
  const phone = setUp();
  phone.secureSet.mockRejectedValueOnce(new Error('locked'));
  const first = phone.setGroupNote(ME, GROUP, 'one', 'confirmed');
  await expect(phone.setGroupNote(ME, GROUP, 'two', 'confirmed')).rejects.toMatchObject({
    code: 'ERR_BUSY',
  });
  await expect(first).rejects.toThrow('locked');
  expect(phone.shown()).toBe('');
});

test('a cleared note is gone for good, whatever was under way', async () => {
  const phone = setUp();
  void phone.setGroupNote(ME, GROUP, 'one');
  await phone.clearGroupNote(ME, GROUP);
  expect(phone.shown()).toBe('');
  expect(phone.secure.size).toBe(0);
  expect(phone.putConvPref).not.toHaveBeenCalled();
});
