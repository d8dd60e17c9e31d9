import { GROUP_KEY_STEP } from '@/core/build-config';
import { t } from '@/i18n/i18n';
import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import type { GroupsStore } from '@/services/groups/device-store/groups-store';
import { noteOwedAdmissions } from '@/services/groups/keys/owed-admissions';
import { noteOwedRotation } from '@/services/groups/keys/owed-rotation';
import { resolveJoinApplication } from '@/services/groups/requests/group-invite-requests';
import { setGroupMute, updateMembership } from '@/services/groups/requests/group-requests';
import { listMembers } from '@/services/groups/requests/group-roster';
import { isSignedIn, whileSignedIn } from '@/services/groups/signed-in';
import type { IdentityContext } from '@/state/identity-context';
import { forgetAnnouncedJoin } from './announced-joins';

export interface NormalGroupMembersPorts {
  authSnapshot: IdentityContext['authSnapshot'];
  groups: Pick<
    GroupsStore,
    'getGroupMembers' | 'upsertGroupMember' | 'removeGroupMember' | 'setMuteAllUntil'
  >;
  chats: { broadcastGroupSystemMessage(groupId: string, text: string): void };
  /** The member's public name, not the one that the user has privately given them. */
  nameForOthers(did: Did): string;
}

interface Admission {
  /**
   * The line that tells the group who has joined, to be sent once the new members have their keys.
   * Null if nobody has joined, or if the line was already sent.
   */
  announcement: string | null;
}

/** Lets a group's owner add, remove and mute members. */
export function createNormalGroupMembers({
  authSnapshot,
  groups,
  chats,
  nameForOthers,
}: NormalGroupMembersPorts) {
  const step = <T>(work: Promise<T>): Promise<T> => whileSignedIn(authSnapshot, work);

  function announce(groupId: string, line: string): Admission {
    if (GROUP_KEY_STEP) return { announcement: line };
    chats.broadcastGroupSystemMessage(groupId, line);
    return { announcement: null };
  }

  /** Shows the new member until the next refresh, which brings the right `joinedEpoch`. */
  const showNewcomer = (groupId: string, memberRef: Did): void =>
    groups.upsertGroupMember({
      groupId,
      memberRef,
      role: 'member',
      joinedEpoch: 0,
      status: 'active',
    });

  return {
    /**
     * Adds members one after another, until one can't be added. Those before stay members and still
     * need the group's keys. So the failure is returned, and the caller starts sending the keys before
     * it throws. Fails itself only if another identity has signed in meanwhile.
     */
    async addGroupMembers(
      groupId: string,
      dids: readonly Did[],
    ): Promise<Admission & { added: { did: Did; epoch: number }[]; failure?: unknown }> {
      const { did: self } = authSnapshot();
      await noteOwedAdmissions(self, groupId, dids);
      const added: { did: Did; epoch: number }[] = [];
      let failure: unknown;
      for (const did of dids) {
        try {
          const { updatedEpoch } = await step(updateMembership(groupId, did, 'add', 'member'));
          showNewcomer(groupId, did);
          added.push({ did, epoch: updatedEpoch });
        } catch (error) {
          if (!isSignedIn(authSnapshot, self)) throw error;
          failure = error;
          break;
        }
      }
      if (added.length === 0) return { added, failure, announcement: null };
      // Sending several new members their keys takes a while. To write something meanwhile that all
      // of them can read, this device has to derive the newest key itself. For that it needs the
      // new list of members, which shows who has joined.
      if (added.length > 1) {
        await listMembers(groupId).catch(logFailure('[group] 成员名单读取失败:'));
      }
      const names = added.map(({ did }) => nameForOthers(did)).join('、');
      return { added, failure, ...announce(groupId, t('群主添加了 {names}', { names })) };
    },

    async resolveGroupApplication(groupId: string, did: Did, approve: boolean): Promise<Admission> {
      if (approve) await noteOwedAdmissions(authSnapshot().did, groupId, [did]);
      await step(resolveJoinApplication(groupId, did, approve));
      if (!approve) return { announcement: null };
      showNewcomer(groupId, did);
      return announce(groupId, t('{who} 加入了群组', { who: nameForOthers(did) }));
    },

    /**
     * Removes a member. Returns the epoch for which the caller has to make a new key, which the
     * removed member doesn't get.
     */
    async removeGroupMember(groupId: string, memberRef: Did): Promise<number> {
      const label = nameForOthers(memberRef);
      const { did: self } = authSnapshot();
      await noteOwedRotation(self, groupId);
      const { updatedEpoch } = await step(updateMembership(groupId, memberRef, 'remove'));
      forgetAnnouncedJoin(self, groupId, memberRef).catch(
        logFailure('[group-join] 已播报名单读取失败:'),
      );
      groups.removeGroupMember(groupId, memberRef);
      chats.broadcastGroupSystemMessage(groupId, t('群主移除了 {label}', { label }));
      return updatedEpoch;
    },

    /** Mutes everybody but the owner until a given time. An `until` of 0 ends the mute. */
    async setGroupMuteAll(groupId: string, until: number): Promise<void> {
      await step(setGroupMute(groupId, null, until));
      groups.setMuteAllUntil(groupId, until);
    },

    async setGroupMuteMember(groupId: string, did: Did, until: number): Promise<void> {
      await step(setGroupMute(groupId, did, until));
      const member = groups.getGroupMembers(groupId).find(({ memberRef }) => memberRef === did);
      if (!member) return;
      groups.upsertGroupMember({ ...member, muteUntil: Math.max(0, Math.trunc(until)) });
    },
  };
}
