import type { Did } from '@/lib/did';
import type { GroupIdentity } from '@/services/crypto';
import { applyAnnouncement } from '@/services/groups/announcements/announcement-reader';
import type { GroupsStore } from '@/services/groups/device-store/groups-store';
import { notePastRemovals } from '@/services/groups/keys/past-removals';
import type {
  GroupRole,
  MemberStatus,
  PrivacyGroupRecord,
} from '@/services/groups/requests/group-types';
import {
  checkPrivacyMember,
  getPrivacyGroup,
} from '@/services/groups/requests/privacy-group-requests';
import { cachedPrivacyRoster } from '@/services/groups/requests/privacy-group-roster';
import type * as Chats from '@/state/chats';
import { getGk } from './privacy-gk';

export interface PrivacyGroupRefreshPorts {
  authSnapshot(): { did: Did };
  groups: Pick<GroupsStore, 'getMyGroup' | 'removeMyGroup' | 'setGroupDissolved'>;
  chats: Pick<typeof Chats, 'conversationIdForGroup' | 'updateRemark'>;
  setGroupAvatarRef(groupId: string, ref?: string | null): void;
  /**
   * Fetches a dissolved group's last messages, before it is removed from the user's groups. Never
   * fails.
   */
  readToEnd(groupId: string): Promise<void>;
}

/**
 * Updates private groups from their store. If a group has changed on this device during the
 * request, the answer is ignored.
 */
export function createPrivacyGroupRefresh(ports: PrivacyGroupRefreshPorts) {
  const { authSnapshot, groups, chats, setGroupAvatarRef } = ports;

  async function takeOver(groupId: string, group: PrivacyGroupRecord, did?: Did): Promise<void> {
    const conversation = chats.conversationIdForGroup(groupId);
    if (group.name && conversation) chats.updateRemark(conversation, group.name);
    setGroupAvatarRef(groupId, group.avatarRef);
    if (did) await applyAnnouncement(did, groupId, group);
  }

  return {
    /**
     * Updates the group from its store. Returns true if the group was dissolved and is now removed
     * from the user's groups. Its keys stay, since the store could be wrong. The announcement is
     * only updated if `did`, the user's own DID, is given.
     */
    async refreshPrivacyGroupState(groupId: string, did?: Did): Promise<boolean> {
      const owner = did ?? authSnapshot().did;
      const held = groups.getMyGroup(groupId);
      const identity = held && (await getGk(owner, groupId));
      const listed = identity ? cachedPrivacyRoster(groupId, identity) : [];
      const group = held && (await getPrivacyGroup(groupId).catch(() => null));
      if (!group || groups.getMyGroup(groupId) !== held) return false;
      if (!group.dissolved) {
        void notePastRemovals(owner, groupId, listed);
        await takeOver(groupId, group, did);
        return false;
      }

      const wasMember = await wasPrivacyMemberAtDissolution(
        held.role,
        () => getGk(owner, groupId),
        (signPub) => checkPrivacyMember(groupId, signPub),
      );
      if (wasMember === undefined || groups.getMyGroup(groupId) !== held) return false;
      if (wasMember) groups.setGroupDissolved(groupId, true);
      await ports.readToEnd(groupId);
      if (groups.getMyGroup(groupId) !== held) return false;
      groups.removeMyGroup(groupId);
      console.log(`[privacyGroup] 隐私群已解散 group=${groupId.slice(0, 8)} → 本地退群`);
      return true;
    },
  };
}

/**
 * Whether the user was still a member when the group was dissolved. If not, the chat says that they
 * were removed. Undefined if this device can't read the user's keys for the group.
 */
export async function wasPrivacyMemberAtDissolution(
  role: GroupRole,
  identityOf: () => Promise<GroupIdentity | null>,
  check: (signPub: Uint8Array) => Promise<{ exists: boolean; status: MemberStatus }>,
): Promise<boolean | undefined> {
  if (role === 'owner') return true;
  const identity = await identityOf();
  if (!identity) return undefined;
  const { exists, status } = await check(identity.sign.publicKey);
  return exists && status === 'active';
}
