import { concatBytes } from '@noble/hashes/utils.js';
import { primitives } from '@/platform/primitives';
import { groupForm, timedForm } from './signed-form';

/**
 * The bytes that members of a private group sign with their keys for it. Stores and other members
 * build the same bytes to check the signature, so none of them may ever change.
 */
export const privacyCanon = {
  create: (gid: string, owner: Uint8Array, inviteVer: number, expiry: number, time: number) =>
    groupForm('quenda:privacy-group-create:v2', gid, owner, inviteVer, expiry, time),

  /** `op` is always 2, which removes the member. */
  memberUpdate: (gid: string, member: Uint8Array, op: number, time: number) =>
    groupForm('quenda:privacy-group-member-update:v1', gid, member, Uint8Array.of(op), time),

  roster: timedForm('quenda:privacy-group-roster:v1'),

  /**
   * The bytes of an invite contain no time of signing, because the owner signs it once, and people
   * may join with it much later.
   */
  invite: (gid: string, ver: number, expiry: number) =>
    groupForm('quenda:privacy-group-invite:v1', gid, ver, expiry),

  msg: (
    gid: string,
    keyEpoch: number,
    sender: Uint8Array,
    nonce: Uint8Array,
    ciphertext: Uint8Array,
  ) =>
    groupForm(
      'quenda:privacy-group-msg:v1',
      gid,
      keyEpoch,
      sender,
      nonce,
      primitives.sha256(ciphertext),
    ),

  keyUpdate: (
    gid: string,
    keyEpoch: number,
    entries: readonly { boxPub: Uint8Array; wrap: Uint8Array }[],
  ) => {
    const sealed = concatBytes(...entries.flatMap(({ boxPub, wrap }) => [boxPub, wrap]));
    return groupForm('quenda:privacy-group-keyupdate:v1', gid, keyEpoch, primitives.sha256(sealed));
  },

  rekey: timedForm('quenda:privacy-group-rekey:v1'),

  inviteRotate: (gid: string, expectedVer: number, expiry: number, time: number) =>
    groupForm('quenda:privacy-group-invite-rotate:v2', gid, expectedVer, expiry, time),

  update: timedForm('quenda:privacy-group-update:v1'),
  leave: timedForm('quenda:privacy-group-leave:v1'),
  dissolve: timedForm('quenda:privacy-group-dissolve:v1'),
};
