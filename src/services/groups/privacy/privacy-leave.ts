import { bytesToHex, concatBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { CodedError } from '@/lib/errors';
import { primitives } from '@/platform/primitives';
import type { PrivacyLeaveNotice } from '@/services/groups/requests/group-types';

// The notice to the identity's other devices that it has left a group:
//
//   "kelbo.private-group-left.v1/" + group id + "/" + admission id, in lower-case hex
//
// The admission id names one membership, because the user may have joined the group again. For a
// normal group it consists of zeros: there the other devices ask the store whether the user is
// still a member.
const FORM = /^kelbo\.private-group-left\.v1\/([0-9a-f]{32})\/([0-9a-f]{64})$/;
const LENGTH = 125;

export const NORMAL_GROUP_LEFT = '0'.repeat(64);

const ADMISSION_TAG = utf8ToBytes('kelbo:privacy-leave:v1');

/** The id of one membership in a group, made from the secret key of that membership. */
export const privacyAdmissionId = (signSecretKey: Uint8Array): string =>
  bytesToHex(primitives.sha256(concatBytes(ADMISSION_TAG, signSecretKey)));

export function encodePrivacyLeave(groupId: string, admissionId: string): Uint8Array {
  const text = `kelbo.private-group-left.v1/${groupId}/${admissionId}`;
  if (!FORM.test(text)) throw new CodedError('ERR_PRIVACY_LEAVE_NOTICE');
  return utf8ToBytes(text);
}

/**
 * Reads another own device's notice that the identity has left a group. `signPub` in the result is
 * the id of the membership that has ended. Null if the bytes are something else.
 */
export function decodePrivacyLeave(bytes: Uint8Array): PrivacyLeaveNotice | null {
  if (bytes.length !== LENGTH) return null;
  const [, groupId, signPub] = FORM.exec(new TextDecoder().decode(bytes)) ?? [];
  return groupId && signPub ? { groupId, signPub } : null;
}
