import { serverTimeNow } from '@/core/server-clock';
import { t } from '@/i18n/i18n';
import { bodyOf, type Did } from '@/lib/did';
import { CodedError, logFailure } from '@/lib/errors';
import type { GroupsStore } from '@/services/groups/device-store/groups-store';
import { forgetStay } from '@/services/groups/forget-group';
import { groupInviteError } from '@/services/groups/invites/invite-errors';
import { currentGroupKey } from '@/services/groups/keys/group-keyring';
import {
  joinGroup,
  listJoinApplications,
  putInviteToken,
  submitJoinApplication,
} from '@/services/groups/requests/group-invite-requests';
import { getGroup, getMembership } from '@/services/groups/requests/group-requests';
import type {
  GroupMembership,
  GroupRecord,
  GroupRole,
} from '@/services/groups/requests/group-types';
import { MAX_INVITE_VERSION } from '@/services/groups/requests/invite-expiry';
import { isSignedIn, whileSignedIn } from '@/services/groups/signed-in';
import type * as Chats from '@/state/chats';
import type { IdentityContext } from '@/state/identity-context';
import type { createGroupInviteState } from './group-invite-state';
import type { createInviteCardState } from './invite-card-state';

export interface NormalGroupInvitesPorts {
  authSnapshot: IdentityContext['authSnapshot'];
  groups: Pick<GroupsStore, 'getMyGroup' | 'upsertMyGroup'>;
  chats: Pick<typeof Chats, 'addGroupConversation' | 'appendSystemMessage' | 'reviveConv'>;
  inviteState: Pick<ReturnType<typeof createGroupInviteState>, 'setGroupInviteExpiry'> &
    Pick<ReturnType<typeof createInviteCardState>, 'settlePendingInviteApplication'>;
}

/** Reads a group from its store. Fails if there is none, or if the group was dissolved. */
export async function readOpenGroup(groupId: string, signal?: AbortSignal): Promise<GroupRecord> {
  const group = await getGroup(groupId, { foreground: true });
  if (signal?.aborted) throw new CodedError('ERR_CANCELLED', 'group-invite: request cancelled');
  if (!group || group.dissolved) throw groupInviteError('ERR_NOT_FOUND');
  return group;
}

/** Manages the invites of normal groups, and the applications to join them. */
export function createNormalGroupInvites({
  authSnapshot,
  groups,
  chats,
  inviteState,
}: NormalGroupInvitesPorts) {
  /**
   * Creates version `ver` of the group's invite, without an expiry. Invites of older versions stop
   * working.
   */
  async function issueInvite(groupId: string, ver: number, owner: Did): Promise<number> {
    await putInviteToken(groupId, ver, 0, owner);
    const state = { ver, found: true, expiry: 0, revision: '0' };
    inviteState.setGroupInviteExpiry(owner, groupId, state);
    return ver;
  }

  const showJoined = (groupId: string, name: string): string => {
    const conversation = chats.addGroupConversation(groupId, name);
    chats.reviveConv(conversation);
    chats.appendSystemMessage(conversation, t('你加入了群聊'));
    return conversation;
  };

  return {
    /** Returns the invite's version. 0 if there is none and only the owner could create it. */
    async ensureInvite(groupId: string, selfDid: Did, signal?: AbortSignal): Promise<number> {
      const { inviteVer, ownerDid } = await readOpenGroup(groupId, signal);
      if (inviteVer > 0) return inviteVer;
      return bodyOf(ownerDid) === bodyOf(selfDid) ? issueInvite(groupId, 1, selfDid) : 0;
    },

    /**
     * Replaces the invite, so that the old one no longer works. Fails if its version isn't
     * `expected`.
     */
    async regenerateInvite(
      groupId: string,
      expected: number,
      selfDid: Did,
      signal?: AbortSignal,
    ): Promise<number> {
      const { inviteVer, ownerDid } = await readOpenGroup(groupId, signal);
      if (bodyOf(ownerDid) !== bodyOf(selfDid)) throw groupInviteError('ERR_NOT_OWNER');
      if (inviteVer !== expected || expected >= MAX_INVITE_VERSION) {
        throw groupInviteError('ERR_INVITE_VERSION_CHANGED');
      }
      return issueInvite(groupId, expected + 1, selfDid);
    },

    /**
     * Joins a group by its invite. In the result, `ownerDid` is missing if the group can't be
     * read afterwards.
     */
    async joinGroupByInvite(
      groupId: string,
      ver: number,
    ): Promise<{ convId: string; ownerDid: Did | undefined; role: GroupRole; joinedAt: number }> {
      const { did } = authSnapshot();
      const { role } = await whileSignedIn(authSnapshot, joinGroup(groupId, ver));
      // Deletes keys from a former membership. With them, this device wouldn't ask for the current
      // key.
      if (!groups.getMyGroup(groupId)) await forgetStay(did, groupId);
      // Members keep the role that this device has stored, because `joinGroup` may return "member"
      // for an owner who opened their own invite. The object is always new, so that a task that is
      // removing the group notices the new membership and stops.
      const mine = { groupId, role, joinedAt: serverTimeNow(), ...groups.getMyGroup(groupId) };
      // The store counts this user as a member now, so the group has to be kept even if a later
      // step fails.
      groups.upsertMyGroup(mine);
      const group = await whileSignedIn(
        authSnapshot,
        getGroup(groupId, { foreground: true }).catch(logFailure('[group-join] 群信息读取失败:')),
      );
      const convId = showJoined(groupId, group?.name ?? '');
      return { convId, ownerDid: group?.ownerDid, role: mine.role, joinedAt: mine.joinedAt };
    },

    applyToJoin: submitJoinApplication,
    listGroupApplications: listJoinApplications,

    /**
     * Tells the user once that the owner has accepted them into the group. Without `given`, their
     * membership is fetched from the store.
     */
    async confirmInviteApplication(
      selfDid: Did,
      groupId: string,
      name: string,
      given?: GroupMembership,
    ): Promise<void> {
      const { gen } = authSnapshot();
      const isCurrent = (): boolean =>
        authSnapshot().gen === gen && isSignedIn(authSnapshot, selfDid);
      if (!isCurrent()) return;

      async function check() {
        if (!isCurrent()) return null;
        const membership = given ?? (await getMembership(groupId, selfDid));
        if (membership?.status !== 'active' || !membership.source) return null;
        // If the user was added by the owner or has joined by an invite, other code writes a line
        // about that into the chat, so this function writes none.
        if (!/^apply(-v2)?$/.test(membership.source)) return isCurrent;
        // The user only learns that they were accepted once the group's key is here, because the
        // group can't be used without it. When the key arrives, `key-ingest` calls this function
        // again, without a `given` membership.
        if (given && !(await currentGroupKey(selfDid, groupId))) return null;
        return () => {
          if (!isCurrent()) return false;
          showJoined(groupId, name);
          return true;
        };
      }
      await inviteState
        .settlePendingInviteApplication(selfDid, groupId, check)
        .catch(logFailure('[group-join] pending admission:'));
    },
  };
}
