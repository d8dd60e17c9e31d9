import { bytesToHex } from '@noble/hashes/utils.js';
import { expect, test } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { genGk } from '@/services/crypto/social-crypto';
import { makeInviteToken } from '@/services/groups/requests/privacy-invite-requests';
import { memorySecrets } from '@/services/groups/secret-store-fixture';
import { createPrivacyInviteLinks } from './create-privacy-invite-store';
import { encodePrivacyInvite, parsePrivacyInvite } from './privacy-invite-link';

const DID = canonicalDid('ab'.repeat(16));
const GROUP = '00112233445566778899aabbccddeeff';
const owner = genGk();
const OWNER = bytesToHex(owner.sign.publicKey);

const invite = (ver: number, { expiry = 0, name = 'Tea' } = {}) => ({
  ...makeInviteToken(owner, GROUP, ver, expiry),
  gid: GROUP,
  ownerAnon: OWNER,
  name,
});
const linkOf = (ver: number, name?: string) => encodePrivacyInvite(invite(ver, { name }));

function setUp() {
  const { store, entries } = memorySecrets();
  const links = createPrivacyInviteLinks(store);
  const save = (ver: number, link = linkOf(ver), guard?: () => boolean) =>
    links.savePrivacyInviteLink(DID, GROUP, ver, OWNER, link, guard);
  const read = (ver: number, by = OWNER) => links.readPrivacyInviteLink(DID, GROUP, ver, by);
  return { ...links, store, entries, save, read };
}

test('a link carries the whole invite', () => {
  const whole = invite(3, { expiry: 1_800_000_000_000, name: 'v1.2 茶 & Co #1' });
  const link = encodePrivacyInvite(whole);
  expect(link).toMatch(
    /^kelbo:\/\/pgroup\/[0-9a-f]{32}#3\.1800000000000\.[\w-]{86}\.[0-9a-f]{64}\./,
  );
  expect(parsePrivacyInvite(` ${link}\n`)).toEqual(whole);
  expect(parsePrivacyInvite(link.replace('kelbo', 'pralwen'))).toEqual(whole);

  const shouted = link.replace(GROUP, GROUP.toUpperCase()).replace(OWNER, OWNER.toUpperCase());
  expect(parsePrivacyInvite(shouted)).toEqual(whole);
  expect(parsePrivacyInvite(`${link}%E8%8`)?.name).toBe('');
});

test.each([
  ['no text', undefined],
  ['another prefix', linkOf(1).replace('kelbo', 'KELBO')],
  ['a short group id', linkOf(1).replace(GROUP, 'ab')],
  ['no name field', linkOf(1).replace(/\.Tea$/, '')],
  ['a version that is no number', linkOf(1).replace('#1.', '#one.')],
])('is no link: %s', (_name, text) => {
  expect(parsePrivacyInvite(text)).toBeNull();
});

test('the link of a version stays the same until the next version', async () => {
  const { save, read, store } = setUp();
  expect(await read(2)).toBeNull();
  await save(2);
  await save(2);
  expect(store.set).toHaveBeenCalledTimes(1);
  expect(await read(2)).toBe(linkOf(2));

  const overwritten = 'original invitation cannot be overwritten';
  await expect(save(2, linkOf(2, 'Coffee'))).rejects.toThrow(overwritten);
  await save(3);
  await expect(save(2)).rejects.toThrow(overwritten);
  expect(await read(2)).toBeNull();
  expect(await read(3, OWNER.toUpperCase())).toBe(linkOf(3));
  await expect(read(3, 'cd'.repeat(32))).rejects.toThrow('saved owner mismatch');
});

test('a save that began before the group was cleared does not bring its link back', async () => {
  const { save, entries, ...links } = setUp();
  const guard = links.capturePrivacyInviteLinkWrite(DID, GROUP);
  await links.clearPrivacyInviteLink(DID, GROUP);
  await expect(save(1, linkOf(1), guard)).rejects.toThrow('invitation write cancelled');

  const saving = save(1);
  const clearing = links.clearPrivacyInviteLink(DID, GROUP);
  await expect(saving).rejects.toThrow('invitation write cancelled');
  await clearing;
  expect(entries.size).toBe(0);
});

test.each([
  ['of another version', 2, linkOf(1), 'invalid saved invitation'],
  ['with a changed expiry', 1, linkOf(1).replace('#1.0.', '#1.5.'), 'invalid invitation signature'],
  ['of no version', 0, linkOf(0), 'invalid version'],
])('saves no link %s', async (_name, ver, link, error) => {
  const { save, entries } = setUp();
  await expect(save(ver, link)).rejects.toThrow(`[privacy-invite-link] ${error}`);
  expect(entries.size).toBe(0);
});

test('says so when the saved link is damaged, or the group has no id', async () => {
  const { save, read, entries, clearPrivacyInviteLink } = setUp();
  await save(1);
  for (const key of entries.keys()) entries.set(key, '{"ver":1}');
  await expect(read(1)).rejects.toThrow('malformed saved invitation');
  await expect(save(2)).rejects.toThrow('malformed saved invitation');
  await expect(clearPrivacyInviteLink(DID, 'tea')).rejects.toThrow('invalid account or group');
});
