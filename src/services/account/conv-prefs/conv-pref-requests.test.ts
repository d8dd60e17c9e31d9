import { hexToBytes } from '@noble/hashes/utils.js';
import { expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { ed25519Verify } from '@/services/crypto/primitives';
import { b64ToBytes, bytesToB64 } from '@/services/store/bytes';
import { playStores } from '@/services/store/servers-fixture';
import {
  addr32,
  type ConvPref,
  convPrefCanon,
  fromWire,
  getConvPref,
  listAllConvPrefs,
  listConvPrefs,
  putConvPref,
} from './conv-pref-requests';

const SESSION = 'ab'.repeat(32);
const PREF: ConvPref = {
  ...{ sessionAddr: SESSION, pinned: true, pinnedAt: 5, muted: false, muteUntil: 0 },
  ...{ hidden: false, deleted: false, readWm: 7, version: 3, updatedAt: 9, ownerSeq: 0 },
};

test.each([
  ['without a note', {}, 'v1', 0],
  ['with an emptied note', { encryptedGroupDescription: '' }, 'v2', 0],
  ['with a note', { encryptedGroupDescription: bytesToB64(new Uint8Array(30)) }, 'v2', 30],
])('a record %s is signed and comes back', async (_, note, tag, bytes) => {
  vi.spyOn(console, 'info').mockReturnValue();
  const { asked, session } = playStores(() => ({}));
  await putConvPref({ ...PREF, ...note }, session.did);
  const { pref, sigSigner, timestamp } = (asked[0]?.body ?? {}) as Record<string, string>;
  expect(fromWire(pref as never)).toEqual({ ...PREF, ...note });

  const signed = convPrefCanon.put(session.did, { ...PREF, ...note }, Number(timestamp));
  expect(new TextDecoder().decode(signed.slice(0, 23))).toBe(`quenda:conv-pref-put:${tag}`);
  expect(signed).toHaveLength(23 + 16 + 32 + 8 + 8 + bytes);
  const signature = b64ToBytes(sigSigner ?? '');
  expect(ed25519Verify(signature, signed, hexToBytes(session.signerPub))).toBe(true);
});

test('nothing is sent for somebody else, or about no conversation', async () => {
  const { asked } = playStores(() => ({}));
  await expect(putConvPref(PREF, canonicalDid('1'.repeat(32)))).rejects.toMatchObject({
    code: 'ERR_CONV_PREF_ACCOUNT_CHANGED',
  });
  await expect(getConvPref(' 12 ')).rejects.toThrow('实际:4 字符');
  expect(asked).toEqual([]);
  expect(addr32(` ${SESSION.toUpperCase()} `)).toEqual(hexToBytes(SESSION));
});

test('what the store leaves out is nothing', async () => {
  vi.spyOn(console, 'info').mockReturnValue();
  playStores(() => ({ found: true }));
  expect(await getConvPref(SESSION)).toEqual({ found: false });
  const page = { prefs: [], nextCursor: '', reachedEnd: false, maxOwnerSeq: 7 };
  expect(await listConvPrefs(7)).toEqual(page);
});

test.each([
  ['is whole', [{ nextCursor: 'x' }, { reachedEnd: true, maxOwnerSeq: 9 }], 9, 2],
  ['claims more than it has', [{ reachedEnd: true, maxOwnerSeq: 2 ** 53 - 1 }], 9, 1],
  ['breaks off', [{ nextCursor: 'x' }, {}, { reachedEnd: true }], 5, 2],
  ['never ends', [{ nextCursor: 'x' }, { nextCursor: 'y' }, { nextCursor: 'z' }], 5, 3],
])('a listing that %s', async (_, pages, maxOwnerSeq, count) => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const pref = { ...PREF, ownerSeq: 9 };
  const end = { prefs: [pref], nextCursor: '', reachedEnd: false, maxOwnerSeq: 8 };
  const list = vi.fn(async () => ({ ...end, ...pages.shift() }));
  const all = await listAllConvPrefs(5, 3, list);
  expect(all).toEqual({ prefs: Array(count).fill(pref), maxOwnerSeq });
});
