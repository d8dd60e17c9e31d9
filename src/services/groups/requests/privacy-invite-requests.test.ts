import { bytesToHex } from '@noble/hashes/utils.js';
import { expect, test } from 'vitest';
import { anonVerifyCanonical, genGk } from '@/services/crypto/social-crypto';
import { b64ToBytes } from '@/services/store/bytes';
import { privacyCanon } from './privacy-group-canon';
import { makeInviteToken } from './privacy-invite-requests';

const GROUP = '00112233445566778899aabbccddeeff';
const KEY = new Uint8Array(32).fill(0xcc);
const EMPTY_HASH = 'e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855';
const two = '0000000000000002';
const three = '0000000000000003';

const forms: [string, Uint8Array, string][] = [
  ['create:v2', privacyCanon.create(GROUP, KEY, 2, 3, 2), bytesToHex(KEY) + two + three + two],
  ['member-update:v1', privacyCanon.memberUpdate(GROUP, KEY, 2, 3), `${bytesToHex(KEY)}02${three}`],
  ['roster:v1', privacyCanon.roster(GROUP, 3), three],
  ['invite:v1', privacyCanon.invite(GROUP, 2, 3), two + three],
  [
    'msg:v1',
    privacyCanon.msg(GROUP, 2, KEY, new Uint8Array(24), new Uint8Array()),
    two + bytesToHex(KEY) + '00'.repeat(24) + EMPTY_HASH,
  ],
  ['keyupdate:v1', privacyCanon.keyUpdate(GROUP, 2, []), two + EMPTY_HASH],
  ['invite-rotate:v2', privacyCanon.inviteRotate(GROUP, 2, 3, 2), two + three + two],
];

test.each(forms)('what is signed for %s never changes', (tag, signed, fields) => {
  const tagHex = bytesToHex(new TextEncoder().encode(`quenda:privacy-group-${tag}`));
  expect(bytesToHex(signed)).toBe(tagHex + GROUP + fields);
});

test('an invite is signed by the owner', () => {
  const owner = genGk();
  const { ownerSig, ...invite } = makeInviteToken(owner, GROUP, 2);
  expect(invite).toEqual({ ver: 2, expiry: 0 });
  const isSigned = (expiry: number) =>
    anonVerifyCanonical(
      owner.sign.publicKey,
      privacyCanon.invite(GROUP, 2, expiry),
      b64ToBytes(ownerSig),
    );
  expect([isSigned(0), isSigned(1)]).toEqual([true, false]);
});
