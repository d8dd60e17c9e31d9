import { concatBytes, hexToBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { primitives } from '@/platform/primitives';
import { u64BE } from '@/services/store/bytes';

/** A tag, the group's id and the fields. Numbers take eight bytes. */
function form(tag: string, groupId: string, ...fields: (number | Uint8Array)[]): Uint8Array {
  const bytes = fields.map((field) => (typeof field === 'number' ? u64BE(field) : field));
  return concatBytes(utf8ToBytes(tag), hexToBytes(groupId), ...bytes);
}

const timed = (tag: string) => (groupId: string, time: number) => form(tag, groupId, time);

/**
 * The bytes that the keys of a private group sign. Stores and other members put together the same,
 * so none of them may ever change.
 */
export const privacyCanon = {
  create: (gid: string, owner: Uint8Array, inviteVer: number, expiry: number, time: number) =>
    form('quenda:privacy-group-create:v2', gid, owner, inviteVer, expiry, time),

  /** `op` 2 removes the member. */
  memberUpdate: (gid: string, member: Uint8Array, op: number, time: number) =>
    form('quenda:privacy-group-member-update:v1', gid, member, Uint8Array.of(op), time),

  roster: timed('quenda:privacy-group-roster:v1'),

  /** Holds for everybody who has it, so there is no time in it. */
  invite: (gid: string, ver: number, expiry: number) =>
    form('quenda:privacy-group-invite:v1', gid, ver, expiry),

  msg: (
    gid: string,
    keyEpoch: number,
    sender: Uint8Array,
    nonce: Uint8Array,
    ciphertext: Uint8Array,
  ) =>
    form(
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
    return form('quenda:privacy-group-keyupdate:v1', gid, keyEpoch, primitives.sha256(sealed));
  },

  rekey: timed('quenda:privacy-group-rekey:v1'),

  inviteRotate: (gid: string, expectedVer: number, expiry: number, time: number) =>
    form('quenda:privacy-group-invite-rotate:v2', gid, expectedVer, expiry, time),

  update: timed('quenda:privacy-group-update:v1'),
  leave: timed('quenda:privacy-group-leave:v1'),
  dissolve: timed('quenda:privacy-group-dissolve:v1'),
};
