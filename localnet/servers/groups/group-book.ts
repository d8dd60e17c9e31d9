import { groupAddr } from '@/services/relay/addresses';
import { b64ToBytes, bytesToB64 } from '@/services/store/bytes';
import { Refusal } from '../../refusal.ts';
import type { Group, Member, State } from '../../state.ts';

type Founding = Pick<Group, 'owner' | 'name' | 'avatarUrl' | 'memberCap'> & Partial<Group>;
type Newcomer = Pick<Member, 'ref' | 'source' | 'boxPub'>;
type Described = 'name' | 'avatarUrl' | 'descriptionEnc' | 'announcementEnc' | 'confirmJoin';
type Description = Partial<Pick<Group, Described | 'metaVersion'>>;

/** The rules that both kinds of groups share: about members, epochs, invites and versions. */
export function groupBook(
  { groups, groupAddresses, members }: State,
  kind: Group['kind'],
  now: () => number,
) {
  function find(groupId: string): Group {
    const group = groups.get(groupId);
    if (group?.kind !== kind) {
      throw new Refusal(404, 'ERR_GROUP_NOT_FOUND', 'there is no such group');
    }
    return group;
  }

  function findOpen(groupId: string): Group {
    const group = find(groupId);
    if (group.isDissolved) throw new Refusal(409, 'ERR_GROUP_DISSOLVED', 'the group is dissolved');
    return group;
  }

  const change = (groupId: string, changes: Partial<Group>) =>
    groups.set([groupId], { ...find(groupId), ...changes });

  const isActive = (groupId: string, ref: string) =>
    members.get(groupId, ref)?.status === 'MEMBER_STATUS_ACTIVE';

  const countActive = (groupId: string) =>
    members.list(groupId).filter(({ status }) => status === 'MEMBER_STATUS_ACTIVE').length;

  /**
   * Stores a new or changed member, and returns the group's epoch. `needsKey` starts the next one,
   * because the members need a new key now.
   */
  function enrol(groupId: string, member: Member, needsKey: boolean): number {
    const { keyEpoch, membersRevision } = find(groupId);
    const epoch = needsKey ? keyEpoch + 1 : keyEpoch;
    members.set([groupId, member.ref], member);
    change(groupId, { keyEpoch: epoch, membersRevision: membersRevision + 1 });
    return epoch;
  }

  function memberOf(groupId: string, ref: string): Member {
    const member = members.get(groupId, ref);
    if (!member) throw new Refusal(404, 'ERR_NOT_MEMBER', 'nobody in the group goes by that name');
    return member;
  }

  return {
    find,
    findOpen,
    change,
    isActive,
    countActive,

    /** Creates a group. A repeated request, after a lost answer, changes nothing. */
    create(groupId: string, group: Founding, founders: readonly Newcomer[]) {
      const created = { groupId, groupAddr: addressOf(groupId) };
      const held = groups.get(groupId);
      if (held && (held.kind !== kind || held.owner !== group.owner)) {
        throw new Refusal(409, 'ERR_GROUP_EXISTS', 'the group belongs to somebody else');
      }
      if (held && findOpen(groupId)) return created;
      const refs = new Set(founders.map(({ ref }) => ref));
      if (refs.size > group.memberCap) throw isFull;
      groupAddresses.set([created.groupAddr], groupId);
      groups.set([groupId], {
        kind,
        confirmJoin: false,
        isDissolved: false,
        keyEpoch: 1,
        membersRevision: 1,
        // New groups have version 1. An app that couldn't read the group's description and
        // announcement takes them for missing, and sends version 1 too. The store refuses that, so
        // neither is overwritten.
        metaVersion: '1',
        muteAllUntil: '0',
        invite: NO_INVITE,
        ...group,
      });
      for (const founder of founders) {
        const isOwner = founder.ref === group.owner;
        members.set([groupId, founder.ref], {
          role: isOwner ? 'MEMBER_ROLE_OWNER' : 'MEMBER_ROLE_MEMBER',
          joinedEpoch: 1,
          status: 'MEMBER_STATUS_ACTIVE',
          muteUntil: '0',
          ...founder,
        });
      }
      return created;
    },

    /** Adds a member. An active member stays unchanged. */
    admit(groupId: string, newcomer: Newcomer): Member {
      const group = findOpen(groupId);
      const held = members.get(groupId, newcomer.ref);
      if (held?.status === 'MEMBER_STATUS_ACTIVE') return held;
      if (countActive(groupId) >= group.memberCap) throw isFull;
      const member: Member = {
        role: 'MEMBER_ROLE_MEMBER',
        joinedEpoch: group.keyEpoch + 1,
        status: 'MEMBER_STATUS_ACTIVE',
        // A member whom the owner has muted stays muted after leaving the group and joining again.
        muteUntil: held?.muteUntil ?? '0',
        ...newcomer,
      };
      enrol(groupId, member, true);
      return member;
    },

    /**
     * Returns the epoch of the key that shuts the member out. Each removal gets its own epoch, even
     * a second one of the same member: the owner makes a key for it, and two keys must not share an
     * epoch.
     */
    remove(groupId: string, ref: string): number {
      findOpen(groupId);
      const member = memberOf(groupId, ref);
      if (member.role === 'MEMBER_ROLE_OWNER') throw ownerStays;
      return enrol(groupId, { ...member, status: 'MEMBER_STATUS_REMOVED' }, true);
    },

    /** Lets a member leave. The epoch stays, because nobody makes a new key for this. */
    leave(groupId: string, ref: string): number {
      const { keyEpoch } = find(groupId);
      const member = memberOf(groupId, ref);
      if (member.status === 'MEMBER_STATUS_LEFT') return keyEpoch;
      if (member.status === 'MEMBER_STATUS_REMOVED') throw notMember;
      if (member.role === 'MEMBER_ROLE_OWNER') throw ownerStays;
      return enrol(groupId, { ...member, status: 'MEMBER_STATUS_LEFT' }, false);
    },

    /** Mutes one member or, if none is given, everybody except the owner. */
    mute(groupId: string, ref: string | undefined, until: string): void {
      findOpen(groupId);
      if (ref) enrol(groupId, { ...memberOf(groupId, ref), muteUntil: until }, false);
      else change(groupId, { muteAllUntil: until });
    },

    /** Starts the next epoch. If two devices make a new key at once, only one succeeds. */
    rekey(groupId: string, from: number): number {
      const { keyEpoch } = findOpen(groupId);
      if (from !== keyEpoch) {
        throw new Refusal(409, 'ERR_EPOCH_CHANGED', `the epoch is ${keyEpoch}, not ${from}`);
      }
      change(groupId, { keyEpoch: keyEpoch + 1 });
      return keyEpoch + 1;
    },

    /**
     * Changes the group's name, picture, description and announcement, and whether the owner
     * decides who joins. A missing description or announcement is cleared. The others stay as they
     * were if they are missing.
     */
    describe(groupId: string, { metaVersion = '0', ...description }: Description): void {
      const group = findOpen(groupId);
      if (BigInt(metaVersion) <= BigInt(group.metaVersion)) {
        throw new Refusal(412, 'ERR_STALE_VERSION', `version ${group.metaVersion} is held already`);
      }
      const { name = group.name, avatarUrl = group.avatarUrl } = description;
      const { confirmJoin = group.confirmJoin, descriptionEnc, announcementEnc } = description;
      const texts = { name, avatarUrl, descriptionEnc, announcementEnc };
      change(groupId, { ...texts, confirmJoin, metaVersion });
    },

    requireMember(groupId: string, ref: string): void {
      find(groupId);
      if (!isActive(groupId, ref)) throw notMember;
    },

    /** Whether people may still join with an invite of this version. */
    isInviteGood({ invite }: Group, ver: number, expiry = invite.expiry): boolean {
      return ver > 0 && ver === invite.ver && (expiry === '0' || Number(expiry) > now());
    },

    // If two devices change the invite at once, the slower one is refused and has to read it again
    // first.

    nextInvite(groupId: string, expectedVer: number): number {
      const { invite } = findOpen(groupId);
      if (expectedVer !== invite.ver) throw inviteChanged;
      return expectedVer + 1;
    },

    setExpiry(groupId: string, ver: number, revision: string, expiry: string): void {
      const { invite } = findOpen(groupId);
      if (ver === 0 || ver !== invite.ver || revision !== invite.revision) throw inviteChanged;
      const next = String(BigInt(revision) + 1n);
      change(groupId, { invite: { ver, expiry, revision: next } });
    },

    /** The public data of a group, without its owner. */
    recordOf(groupId: string) {
      const { invite, isDissolved, keyEpoch, ...group } = find(groupId);
      const { name, avatarUrl, memberCap, descriptionEnc, announcementEnc } = group;
      return {
        ...{ groupId, name, avatarUrl, memberCap, descriptionEnc, announcementEnc },
        keyEpoch: String(keyEpoch),
        inviteVer: invite.ver,
        status: statusOf(isDissolved),
        muteAllUntil: group.muteAllUntil,
        metaVersion: group.metaVersion,
      };
    },
  };
}

const NO_INVITE = { ver: 0, expiry: '0', revision: '0' };

export const addressOf = (groupId: string): string => bytesToB64(groupAddr(b64ToBytes(groupId)));

export const statusOf = (isDissolved: boolean) =>
  isDissolved ? ('GROUP_STATUS_DISSOLVED' as const) : ('GROUP_STATUS_ACTIVE' as const);

export const badInvite = new Refusal(409, 'ERR_INVITE_INVALID', 'the invite no longer holds');
const inviteChanged = new Refusal(409, 'ERR_INVITE_CONFLICT', 'the invite has changed meanwhile');
const isFull = new Refusal(409, 'ERR_GROUP_FULL', 'the group takes nobody else');
const ownerStays = new Refusal(409, 'ERR_OWNER_STAYS', 'the owner can only dissolve the group');
const notMember = new Refusal(403, 'ERR_NOT_MEMBER', 'only for members of the group');
