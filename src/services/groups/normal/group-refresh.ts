import { serverTimeNow } from '@/core/server-clock';
import { bodyOf, type Did } from '@/lib/did';
import { hasCode, logFailure } from '@/lib/errors';
import { pause } from '@/lib/wait';
import { applyAnnouncement } from '@/services/groups/announcements/announcement-reader';
import type { GroupsStore } from '@/services/groups/device-store/groups-store';
import { notePastRemovals } from '@/services/groups/keys/past-removals';
import { checkGroupMember, getGroup } from '@/services/groups/requests/group-requests';
import { listMembers } from '@/services/groups/requests/group-roster';
import type {
  GroupMember,
  GroupMembership,
  GroupRecord,
  MemberStatus,
  MembershipVerdict,
} from '@/services/groups/requests/group-types';
import { upsertMyGroupRef } from '@/services/groups/requests/my-group-requests';
import type * as Chats from '@/state/chats';
import type { IdentityContext } from '@/state/identity-context';
import { baselineAnnouncedJoins } from './announced-joins';
import type { createNormalGroupInvites } from './normal-group-invites';

/**
 * How long a store's list of members may lack somebody who has joined. A store has several servers,
 * and the one that answers may not have the newest change yet.
 */
const LISTED_AFTER_MS = 10_000;
/** After this pause, the store is asked again whether somebody who has just joined is a member. */
const ASK_AGAIN_MS = 3000;

export interface GroupRefreshPorts {
  authSnapshot: IdentityContext['authSnapshot'];
  groups: Pick<
    GroupsStore,
    | 'getMyGroup'
    | 'getGroupMembers'
    | 'getMuteAllUntil'
    | 'removeMyGroup'
    | 'setGroupDissolved'
    | 'setGroupMembers'
    | 'setMuteAllUntil'
    | 'upsertMyGroup'
  >;
  chats: Pick<typeof Chats, 'conversationIdForGroup' | 'updateRemark'>;
  setGroupAvatarRef(groupId: string, ref?: string | null): void;
  /** Fetches the last messages of a group to which the user no longer belongs. Never fails. */
  readToEnd(groupId: string): Promise<void>;
  invites: Pick<ReturnType<typeof createNormalGroupInvites>, 'confirmInviteApplication'>;
}

type Roster = readonly GroupMembership[];

/**
 * Updates a group from its store, and returns whether the identity is still a member:
 *
 *     left or removed ..... the group leaves the list; messages and keys stay, as the store may lie
 *     dissolved ........... the same, and the conversation says that the group was dissolved
 *     unknown ............. the group stays in the list
 *     member .............. members, name, picture, mutes and announcement are updated
 *
 * If the group changed on this device during the request, the answer is ignored as outdated.
 */
export function createGroupRefresh(ports: GroupRefreshPorts) {
  const { authSnapshot, groups, chats } = ports;
  /**
   * Groups that are known to be in the list that the store keeps for the identity, as
   * "identity:group".
   */
  const indexed = new Set<string>();

  /**
   * Takes a group off the user's list when the user isn't in it any more or it was dissolved. First
   * fetches its last messages. Callers must not wait for this: they may be fetching messages
   * themselves, and both would wait for ever.
   */
  async function lose(groupId: string): Promise<void> {
    const { gen } = authSnapshot();
    const held = groups.getMyGroup(groupId);
    if (held) await ports.readToEnd(groupId);
    // If the user has joined the group again while its last messages were fetched, it stays in the
    // list.
    if (authSnapshot().gen !== gen || groups.getMyGroup(groupId) !== held) return;
    groups.removeMyGroup(groupId);
  }

  /**
   * Adds the group to the identity's list, by which its other devices find the group. Old groups
   * may be missing there.
   */
  function addToIndex(groupId: string, did: Did, { role }: GroupMembership): void {
    const entry = `${bodyOf(did)}:${groupId}`;
    if (indexed.has(entry)) return;
    indexed.add(entry);
    const { joinedAt = 0 } = groups.getMyGroup(groupId) ?? {};
    upsertMyGroupRef({ ownerDid: did, groupId, role, joinedAt }).catch((error) => {
      indexed.delete(entry);
      const group = groupId.slice(0, 8);
      logFailure('[group] 个人群索引补写失败(下轮重试):', { group })(error);
    });
  }

  function confirmMember(group: GroupRecord, did: Did, own: GroupMembership, roster: Roster): void {
    const { groupId, name, ownerDid } = group;
    void ports.invites.confirmInviteApplication(did, groupId, name, own);
    addToIndex(groupId, did, own);
    const held = groups.getMyGroup(groupId);
    if (held && held.role !== own.role) groups.upsertMyGroup({ ...held, role: own.role });
    if (bodyOf(ownerDid) !== bodyOf(did)) return;
    const active = roster.filter(({ status }) => status === 'active');
    const refs = active.map(({ memberRef }) => memberRef);
    baselineAnnouncedJoins(did, groupId, refs).catch(
      logFailure('[group-join] 已播报名单读取失败:'),
    );
  }

  function takeOver(group: GroupRecord): void {
    const { groupId, name, avatarRef, muteAllUntil } = group;
    ports.setGroupAvatarRef(groupId, avatarRef);
    groups.setMuteAllUntil(groupId, muteAllUntil);
    const conversation = chats.conversationIdForGroup(groupId);
    if (name && conversation) chats.updateRemark(conversation, name);
  }

  /** Returns a function that tells whether the group is still unchanged on this device. */
  function watch(groupId: string): () => boolean {
    const { gen } = authSnapshot();
    const held = groups.getMyGroup(groupId);
    const members = groups.getGroupMembers(groupId);
    const muteAllUntil = groups.getMuteAllUntil(groupId);
    return () =>
      authSnapshot().gen === gen &&
      groups.getMyGroup(groupId) === held &&
      groups.getGroupMembers(groupId) === members &&
      groups.getMuteAllUntil(groupId) === muteAllUntil;
  }

  return {
    /**
     * Updates only the group's name and picture, and whether its members may write. The list of
     * members isn't fetched, because it can be long.
     */
    async refreshGroupLook(groupId: string): Promise<void> {
      const isCurrent = watch(groupId);
      const group = await getGroup(groupId);
      if (group && !group.dissolved && isCurrent()) takeOver(group);
    },

    async refreshGroupState(groupId: string, selfDid: Did): Promise<MembershipVerdict> {
      const { loggedIn, did } = authSnapshot();
      if (loggedIn && bodyOf(did) !== bodyOf(selfDid)) return UNKNOWN;
      const held = groups.getMyGroup(groupId);
      const listed = groups.getGroupMembers(groupId);
      const isCurrent = watch(groupId);

      let isRefused = false;
      const [group, roster] = await Promise.all([
        getGroup(groupId).catch(() => null),
        listMembers(groupId).catch((error): Roster => {
          isRefused = hasCode(error, 'ERR_NOT_MEMBER');
          return [];
        }),
      ]);
      if (!isCurrent()) return UNKNOWN;

      const own = roster.find(({ memberRef }) => bodyOf(memberRef) === bodyOf(selfDid));
      const isNew = serverTimeNow() - (held?.joinedAt ?? 0) < LISTED_AFTER_MS;
      const isListOld = isNew && roster.length > 0 && own?.status !== 'active';
      if (isListOld && !group?.dissolved) return UNKNOWN;
      const isForgotten = !!group?.dissolved && held?.role === 'member' && !own;
      if (group && (isRefused || isForgotten || (own && own.status !== 'active'))) {
        const status = own?.status ?? (await askStatus(groupId, selfDid, isNew));
        if (!status || !isCurrent()) return UNKNOWN;
        if (status !== 'active') {
          if (held) void lose(groupId);
          return GONE;
        }
        if (!group.dissolved) return UNKNOWN;
      }

      if (group?.dissolved) {
        if (!held) return GONE;
        groups.setGroupDissolved(groupId, true);
        void lose(groupId);
        return GONE;
      }
      if (group && roster.length > 0 && !own) {
        void lose(groupId);
        return GONE;
      }

      if (group) {
        void applyAnnouncement(selfDid, groupId, group);
        void notePastRemovals(selfDid, groupId, listed);
        if (own) confirmMember(group, selfDid, own, roster);
        takeOver(group);
      }
      if (roster.length > 0) groups.setGroupMembers(groupId, () => roster.map(rowOf), roster);
      return group && own ? { verdict: 'member', name: group.name || undefined } : UNKNOWN;
    },
  };
}

const UNKNOWN: MembershipVerdict = { verdict: 'unknown' };
const GONE: MembershipVerdict = { verdict: 'gone' };

/**
 * Asks the store whether the identity is a member of the group. Undefined if the store can't be
 * reached. If the identity has just joined, a server of the store may not know it yet.
 */
async function askStatus(
  groupId: string,
  did: Did,
  isNew: boolean,
): Promise<MemberStatus | undefined> {
  const answer = await checkGroupMember(groupId, did).catch(
    logFailure('[group-exit] Member status unavailable:'),
  );
  if (!answer) return undefined;
  if (answer.isMember) return 'active';
  if (isNew) {
    await pause(ASK_AGAIN_MS);
    return askStatus(groupId, did, false);
  }
  return answer.status === 'left' ? 'left' : 'removed';
}

const rowOf = (member: GroupMembership): GroupMember => {
  const { groupId, memberRef, role, joinedEpoch, status, muteUntil } = member;
  return { groupId, memberRef, role, joinedEpoch, status, muteUntil };
};
