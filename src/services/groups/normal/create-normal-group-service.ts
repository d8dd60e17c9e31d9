import { serverTimeNow } from '@/core/server-clock';
import { t } from '@/i18n/i18n';
import { bodyOf, type Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { createKeyedQueue } from '@/lib/keyed-queue';
import { newGroupKey } from '@/services/crypto/social-crypto';
import { getGroupKey, putGroupKey } from '@/services/groups/keys/group-keyring';
import { noteOwedAdmissions } from '@/services/groups/keys/owed-admissions';
import {
  checkGroupMember,
  createGroup,
  dissolveGroup,
  getGroup,
  leaveGroup,
  updateGroup,
} from '@/services/groups/requests/group-requests';
import { upsertMyGroupRef } from '@/services/groups/requests/my-group-requests';
import { checkSignedIn } from '@/services/groups/signed-in';
import { baselineAnnouncedJoins } from './announced-joins';
import {
  confirmGroupWrite,
  createGroupExit,
  type GroupExitPorts,
  isPatchApplied,
} from './group-exit';
import { newGroupId } from './group-id';
import { createGroupRefresh, type GroupRefreshPorts } from './group-refresh';
import { createNormalGroupInvites, type NormalGroupInvitesPorts } from './normal-group-invites';
import { createNormalGroupMembers, type NormalGroupMembersPorts } from './normal-group-members';
import { noteOwedLine } from './owed-lines';

const MEMBER_CAP = 500;

export type NormalGroupServicePorts = GroupExitPorts &
  NormalGroupMembersPorts &
  NormalGroupInvitesPorts &
  Omit<GroupRefreshPorts, 'invites'> & {
    /**
     * Tells the identity's other devices that it has left the group, now or when they can be
     * reached.
     */
    noteLeave(did: Did, groupId: string): Promise<void>;
  };

interface NewGroup {
  ownerDid: Did;
  memberDids: readonly Did[];
  name: string;
  avatarRef?: string;
  /** The id of a group whose creation has failed. With it, the creation continues. */
  groupId?: string;
}

interface GroupMetaPatch {
  name?: string;
  avatarRef?: string;
  confirmJoin?: boolean;
  /** The announcement, encrypted. */
  announcementEnc?: string;
}

/** The first line in a new group. Without it, the owner's chat list wouldn't show the group. */
export const creationLine = (): string => t('群主创建了群聊');

/** All operations on groups whose members know each other by DID. */
export function createNormalGroupService(ports: NormalGroupServicePorts) {
  const { authSnapshot, groups, chats, setGroupAvatarRef } = ports;
  const exit = createGroupExit(ports);
  const invites = createNormalGroupInvites(ports);
  const changes = createKeyedQueue();

  return {
    ...createNormalGroupMembers(ports),
    ...invites,
    ...createGroupRefresh({
      authSnapshot,
      groups,
      chats,
      invites,
      setGroupAvatarRef,
      readToEnd: ports.readToEnd,
    }),

    async createGroup({
      ownerDid: owner,
      memberDids,
      name,
      avatarRef,
      groupId = newGroupId(),
    }: NewGroup): Promise<{ groupId: string; keyEpoch: 0 }> {
      const initialMemberDids = [...new Set([owner, ...memberDids])];
      const joinedAt = serverTimeNow();
      // The key must be stored before the group exists. Otherwise an interruption could leave a
      // group without a key.
      if (!(await getGroupKey(owner, groupId, 0))) {
        await putGroupKey(owner, groupId, 0, newGroupKey());
      }
      await noteOwedAdmissions(owner, groupId, initialMemberDids.slice(1));
      await noteOwedLine(owner, groupId, { text: creationLine() });
      // Notes the first members, so that only people who join later are announced to the group.
      await baselineAnnouncedJoins(owner, groupId, initialMemberDids).catch(
        logFailure('[group-join] 已播报名单读取失败:'),
      );
      await createGroup({
        groupId,
        ownerDid: owner,
        name,
        memberCap: MEMBER_CAP,
        initialMemberDids,
        ...(avatarRef && { avatarUrl: avatarRef }),
      });
      await upsertMyGroupRef({ ownerDid: owner, groupId, role: 'owner', joinedAt });

      checkSignedIn(authSnapshot, owner);
      groups.upsertMyGroup({ groupId, role: 'owner', joinedAt });
      for (const memberRef of initialMemberDids) {
        const role = memberRef === owner ? 'owner' : 'member';
        groups.upsertGroupMember({ groupId, memberRef, role, joinedEpoch: 0, status: 'active' });
      }
      return { groupId, keyEpoch: 0 };
    },

    async leaveGroup(groupId: string, did: Did): Promise<void> {
      await exit(
        did,
        groupId,
        () => leaveGroup(groupId, did),
        async () => (await checkGroupMember(groupId, did)).status === 'left',
      );
      await ports.noteLeave(did, groupId).catch(logFailure('[group-exit] 退群通知保存失败:'));
    },

    dissolveGroup: (groupId: string, did = authSnapshot().did): Promise<void> =>
      exit(
        did,
        groupId,
        () => dissolveGroup(groupId),
        async () => {
          const group = await getGroup(groupId, { foreground: true });
          return !!group?.dissolved && bodyOf(group.ownerDid) === bodyOf(did);
        },
      ),

    /**
     * Changes the group's name, picture or announcement, or whether the owner has to accept new
     * members. What `patch` doesn't contain stays as it is. The caller has to show the change on
     * this device.
     */
    updateGroupMeta: (groupId: string, patch: GroupMetaPatch): Promise<void> =>
      changes(groupId, async () => {
        const group = await getGroup(groupId, { foreground: true });
        const { name = group?.name, avatarRef = group?.avatarRef } = patch;
        const change = {
          groupId,
          name,
          avatarUrl: avatarRef,
          confirmJoin: patch.confirmJoin ?? group?.confirmJoin,
          announcementEnc: patch.announcementEnc ?? group?.announcementEnc,
          descriptionEnc: group?.descriptionEnc,
          metaVersion: (group?.metaVersion ?? 0) + 1,
        };
        await confirmGroupWrite(
          () => updateGroup(change),
          async () => isPatchApplied(await getGroup(groupId, { foreground: true }), patch),
        );
        if (patch.name && patch.name !== group?.name) {
          const line = t('群主把群名改为「{name}」', { name: patch.name });
          chats.broadcastGroupSystemMessage(groupId, line);
        }
      }),
  };
}
