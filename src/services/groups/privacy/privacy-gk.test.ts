import { bytesToHex } from '@noble/hashes/utils.js';
import { expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { genGk } from '@/services/crypto/social-crypto';
import { memorySecrets } from '@/services/groups/secret-store-fixture';
import { createPrivacyGk, pseudonymFromSignPubHex } from './create-privacy-gk';
import { privacyAdmissionId } from './privacy-leave';

const BODY = 'ab'.repeat(16);
const DID = canonicalDid(BODY);
const GROUP = '00112233445566778899aabbccddeeff';
const ENTRY = `privgk.${BODY}.${GROUP}`;
const OWNER = 'cd'.repeat(32);

function setUp() {
  const { store, entries } = memorySecrets();
  const clearPrivacyInviteLink = vi.fn(async () => {});
  const warn = vi.spyOn(console, 'warn').mockClear().mockReturnValue();
  const identities = createPrivacyGk({ store, clearPrivacyInviteLink });
  const changed = vi.fn();
  identities.subscribePrivacySignPub(changed);
  return { ...identities, store, entries, clearPrivacyInviteLink, warn, changed };
}

test('keeps an identity for each group, and shows its public key once it was read', async () => {
  const { putGk, getGk, getMySignPubHex, ...gk } = setUp();
  const [first, second] = [genGk(), genGk()];
  expect(await getGk(DID, GROUP)).toBeNull();

  await putGk(DID, GROUP, first);
  expect(getMySignPubHex(DID, GROUP)).toBeNull();
  expect(await Promise.all([getGk(DID, GROUP), getGk(DID, GROUP)])).toEqual([first, first]);
  expect(getMySignPubHex(DID, GROUP)).toBe(bytesToHex(first.sign.publicKey));
  expect(gk.changed).toHaveBeenCalledTimes(1);

  await putGk(DID, GROUP, second);
  await getGk(DID, GROUP);
  expect(getMySignPubHex(DID, GROUP)).toBe(bytesToHex(second.sign.publicKey));
  gk.clearMySignPub(DID, GROUP);
  gk.clearMySignPub(DID, GROUP);
  expect(gk.changed).toHaveBeenCalledTimes(3);
  await gk.hydrateMySignPub(DID, GROUP);
  expect(getMySignPubHex(DID, GROUP)).toBe(bytesToHex(second.sign.publicKey));
});

test('a notice of leaving counts for the last stay only, also after the keys are gone', async () => {
  const { putGk, clearGk, matchesPrivacyAdmission } = setUp();
  const [first, second] = [genGk(), genGk()];
  const isOf = ({ sign }: typeof first) =>
    matchesPrivacyAdmission(DID, GROUP, privacyAdmissionId(sign.secretKey));

  await putGk(DID, GROUP, first);
  await putGk(DID, GROUP, second);
  expect([await isOf(first), await isOf(second)]).toEqual([false, true]);
  await clearGk(DID, GROUP);
  expect([await isOf(first), await isOf(second)]).toEqual([false, true]);
});

test('removes all that it can', async () => {
  const { putGk, putGroupOwnerAnon, clearGk, readGkState, ...gk } = setUp();
  await putGk(DID, GROUP, genGk());
  await putGroupOwnerAnon(DID, GROUP, OWNER.toUpperCase());
  expect(await gk.getGroupOwnerAnon(DID, GROUP)).toBe(OWNER);

  gk.clearPrivacyInviteLink.mockRejectedValueOnce(new Error('locked'));
  await clearGk(DID, GROUP);
  expect(await readGkState(DID, GROUP)).toBe('absent');
  expect(await gk.getGroupOwnerAnon(DID, GROUP)).toBeNull();
  expect(gk.warn.mock.calls).toEqual([['[privacy-gk] clear 失败:', 'locked']]);
});

test.each([
  ['a key is missing', '{"signSk":"01","signPub":"02","boxSk":"03","boxPub":""}', 'error', 0],
  ['null', 'null', 'error', 0],
  ['no JSON', '{"signSk":"c0ffee', 'error', 2],
])('tells a damaged identity from none: %s', async (_name, text, state, warnings) => {
  const { entries, getGk, readGkState, warn } = setUp();
  entries.set(ENTRY, text);
  expect(await getGk(DID, GROUP)).toBeNull();
  expect(await readGkState(DID, GROUP)).toBe(state);
  expect(warn).toHaveBeenCalledTimes(warnings);
  expect(JSON.stringify(warn.mock.calls)).not.toContain('c0ffee');
});

test('members see the pseudonym that every other device derives', () => {
  const key = bytesToHex(Uint8Array.from({ length: 32 }, (_, place) => place));
  expect(pseudonymFromSignPubHex(GROUP, key)).toBe('gblpk');
});
