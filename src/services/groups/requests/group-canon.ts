import { hexToBytes } from '@noble/hashes/utils.js';
import type { Did } from '@/lib/did';
import { did16 } from '@/services/e2ee/device-signer';
import type { GroupKind } from '@/services/groups/keys/group-key-chain';
import type { GroupRole } from './group-types';
import { groupForm, signedForm, timedForm } from './signed-form';

const OP_CODES = { add: 1, remove: 2, set_role: 3 };
const ROLE_CODES = { owner: 1, member: 2 };
const KIND_CODES: Record<GroupKind, number> = { normal: 1, privacy: 2 };

export type MembershipOp = keyof typeof OP_CODES;

/**
 * The bytes that a device signs in requests about normal groups and about the identity's list of
 * groups. Stores build the same bytes to check the signature, so none of them may ever change.
 */
export const groupCanon = {
  create: (gid: string, owner: Did, time: number) =>
    groupForm('quenda:group-create-req:v1', gid, did16(owner), time),

  update: (gid: string, confirmJoin: boolean, time: number) =>
    groupForm('quenda:group-update:v1', gid, flag(confirmJoin), time),

  invitePut: (gid: string, ver: number, time: number) =>
    groupForm('quenda:group-invite-put:v1', gid, ver, time),
  inviteGet: (gid: string, ver: number, time: number) =>
    groupForm('quenda:group-invite-get:v1', gid, ver, time),

  join: (gid: string, self: Did, ver: number, time: number) =>
    groupForm('quenda:group-join:v1', gid, did16(self), ver, time),

  memberUpdate: (
    gid: string,
    member: Did,
    op: MembershipOp,
    role: GroupRole | undefined,
    time: number,
  ) => {
    const codes = Uint8Array.of(OP_CODES[op], role ? ROLE_CODES[role] : 0);
    return groupForm('quenda:group-member-update:v1', gid, did16(member), codes, time);
  },

  rekey: timedForm('quenda:group-rekey:v1'),
  leave: (gid: string, self: Did, time: number) =>
    groupForm('quenda:group-leave:v1', gid, did16(self), time),
  dissolve: timedForm('quenda:group-dissolve:v1'),

  apply: (gid: string, self: Did, ver: number, time: number) =>
    groupForm('quenda:group-apply-invite:v1', gid, did16(self), ver, time),

  applyList: timedForm('quenda:group-apply-list:v1'),

  applyResolve: (gid: string, applicant: Did, approve: boolean, time: number) =>
    groupForm('quenda:group-apply-resolve:v1', gid, did16(applicant), flag(approve), time),

  membersList: timedForm('quenda:group-members-list:v1'),
  memberGet: (gid: string, member: Did, time: number) =>
    groupForm('quenda:group-member-get:v1', gid, did16(member), time),

  /**
   * The bytes for a request that mutes a member, or everybody but the owner if `member` is null.
   */
  mute: (gid: string, member: Did | null, until: number, time: number) =>
    groupForm(
      'quenda:group-mute:v1',
      gid,
      member === null ? new Uint8Array() : did16(member),
      until,
      time,
    ),

  myUpsert: (owner: Did, gid: string, time: number) =>
    signedForm('quenda:my-group-upsert:v1', did16(owner), hexToBytes(gid), time),

  myList: (owner: Did, time: number) => signedForm('quenda:my-group-list:v1', did16(owner), time),

  myDelete: (owner: Did, gid: string, kind: GroupKind, expectRev: string, time: number) => {
    const type = Uint8Array.of(KIND_CODES[kind]);
    return signedForm(
      'quenda:my-group-delete:v1',
      ...[did16(owner), hexToBytes(gid), type, expectRev, time],
    );
  },
};

const flag = (isSet: boolean): Uint8Array => Uint8Array.of(isSet ? 1 : 0);
