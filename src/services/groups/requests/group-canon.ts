import type { Did } from '@/lib/did';
import type { GroupKind } from '@/services/groups/keys/group-key-chain';
import { hexToBytes } from '@/services/store/bytes';
import { concat, did16, u64BE, utf8 } from '@/services/store/signed-request';
import type { GroupRole } from './group-types';

/** Numbers take eight bytes, also when they are decimal texts. */
export const signedForm = (tag: string, ...fields: (number | string | Uint8Array)[]): Uint8Array =>
  concat(utf8(tag), ...fields.map((field) => (field instanceof Uint8Array ? field : u64BE(field))));

const form = (name: string, groupId: string, ...fields: (number | string | Uint8Array)[]) =>
  signedForm(`quenda:group-${name}:v1`, hexToBytes(groupId), ...fields);

const timed = (name: string) => (groupId: string, time: number) => form(name, groupId, time);

const OP_CODES = { add: 1, remove: 2, set_role: 3 };
const ROLE_CODES = { owner: 1, member: 2 };
const KIND_CODES: Record<GroupKind, number> = { normal: 1, privacy: 2 };

export type MembershipOp = keyof typeof OP_CODES;

/**
 * The bytes that a device signs in requests about normal groups and in the identity's own list of
 * groups. Stores put together the same, so none of them may ever change.
 */
export const groupCanon = {
  create: (gid: string, owner: Did, time: number) => form('create-req', gid, did16(owner), time),

  update: (gid: string, confirmJoin: boolean, time: number) =>
    form('update', gid, flag(confirmJoin), time),

  invitePut: (gid: string, ver: number, time: number) => form('invite-put', gid, ver, time),
  inviteGet: (gid: string, ver: number, time: number) => form('invite-get', gid, ver, time),

  join: (gid: string, self: Did, ver: number, time: number) =>
    form('join', gid, did16(self), ver, time),

  memberUpdate: (
    gid: string,
    member: Did,
    op: MembershipOp,
    role: GroupRole | undefined,
    time: number,
  ) => {
    const codes = Uint8Array.of(OP_CODES[op], role ? ROLE_CODES[role] : 0);
    return form('member-update', gid, did16(member), codes, time);
  },

  rekey: timed('rekey'),
  leave: (gid: string, self: Did, time: number) => form('leave', gid, did16(self), time),
  dissolve: timed('dissolve'),

  apply: (gid: string, self: Did, ver: number, time: number) =>
    form('apply-invite', gid, did16(self), ver, time),

  applyList: timed('apply-list'),

  applyResolve: (gid: string, applicant: Did, approve: boolean, time: number) =>
    form('apply-resolve', gid, did16(applicant), flag(approve), time),

  membersList: timed('members-list'),
  memberGet: (gid: string, member: Did, time: number) =>
    form('member-get', gid, did16(member), time),

  /** Without a member it is about everybody. */
  mute: (gid: string, member: Did | null, until: number, time: number) =>
    form('mute', gid, member === null ? new Uint8Array() : did16(member), until, time),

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
