import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import type { MessageRowId } from '@/services/chat/chat-records';
import { parsePrivacyInvite } from '@/services/groups/privacy/privacy-invite-link';
import type * as groupRequests from '@/services/groups/requests/group-requests';
import type { GroupRole } from '@/services/groups/requests/group-types';
import type * as indexRequests from '@/services/groups/requests/my-group-requests';
import type * as privacyRequests from '@/services/groups/requests/privacy-group-requests';
import type { GroupInvitePreview } from '@/state/group-invite-preview';

export interface GroupInvitation {
  gid: string;
  ver: number;
  name?: string;
  count?: number;
  /** Only private groups have one. */
  link?: string;
}

/** "preview": it is shown now. "approval": the owner has to let people in. */
export type InvitePrepareOutcome = 'cancelled' | 'invalid' | 'approval' | 'preview';

interface PrepareOptions {
  cardId?: MessageRowId;
  /** Whether whoever asked is still there. */
  isActive?: () => boolean;
}

export interface GroupJoinRequest extends Pick<GroupInvitePreview, 'ver' | 'link' | 'cardId'> {
  groupId: string;
  selfDid: Did;
}

export interface GroupInviteJoinPorts
  extends Pick<typeof groupRequests, 'getGroup'>,
    Pick<typeof indexRequests, 'upsertMyGroupRef'>,
    Pick<typeof privacyRequests, 'getPrivacyGroup'> {
  relayService: {
    onPrivacyGroupJoined(groupId: string): Promise<void>;
    onGroupJoined(groupId: string, ownerDid: Did): Promise<void>;
    /** Tells the identity's other devices. */
    sendMyGroupsSyncNotice(): Promise<void>;
  };
  joinGroupByInvite(
    groupId: string,
    ver: number,
  ): Promise<{ convId: string; ownerDid: Did; role: GroupRole }>;
  joinPrivacyByInvite(did: Did, link: string): Promise<{ groupId: string; convId: string }>;
  markInviteCardUsed(did: Did, cardId: MessageRowId): Promise<void>;
  setGroupAvatarRef(groupId: string, ref?: string | null): void;
  showPreview(preview: GroupInvitePreview): void;
}

/** What both kinds of groups say of their invites. */
interface InvitedGroup {
  dissolved?: boolean;
  inviteVer?: number;
}

/** Whether somebody can still join by an invite of this version. */
export const isOpenTo = <Group extends InvitedGroup>(
  group: Group | null,
  ver: number,
): group is Group => !!group && !group.dissolved && ver >= (group.inviteVer ?? 0);

/** From an invitation to being a member. */
export function createGroupInviteJoin(ports: GroupInviteJoinPorts) {
  const { relayService } = ports;

  async function prepareNormal(
    invitation: GroupInvitation,
    { cardId, isActive = always }: PrepareOptions,
  ): Promise<InvitePrepareOutcome> {
    const { gid, ver, count } = invitation;
    const group = await ports.getGroup(gid, { foreground: true });
    if (!isActive()) return 'cancelled';
    if (!isOpenTo(group, ver)) return 'invalid';
    if (group.confirmJoin) return 'approval';
    ports.setGroupAvatarRef(gid, group.avatarRef);
    const name = group.name || invitation.name || '';
    ports.showPreview({ groupId: gid, name, count, ver, cardId });
    return 'preview';
  }

  async function preparePrivate(
    invitation: GroupInvitation,
    { cardId, isActive = always }: PrepareOptions,
  ): Promise<InvitePrepareOutcome> {
    const { gid, ver, count, link } = invitation;
    const invite = linkOf(invitation);
    if (!invite) return 'invalid';
    // The invitation itself tells enough to join.
    const found = await ports
      .getPrivacyGroup(gid)
      .then((group) => ({ group }), logFailure('[group-invite] 隐私群预览元数据获取失败:'));
    if (!isActive()) return 'cancelled';
    if (found && !isOpenTo(found.group, invite.ver)) return 'invalid';
    if (found) ports.setGroupAvatarRef(gid, found.group?.avatarRef);
    const name = found?.group?.name || invitation.name || invite.name;
    ports.showPreview({ groupId: gid, name, count, ver, link, cardId });
    return 'preview';
  }

  /** Fails when a normal group can't be looked up. */
  async function prepareGroupInvite(
    invitation: GroupInvitation,
    options: PrepareOptions = {},
  ): Promise<InvitePrepareOutcome> {
    if (options.isActive?.() === false) return 'cancelled';
    return invitation.link
      ? preparePrivate(invitation, options)
      : prepareNormal(invitation, options);
  }

  async function joinPrivate({ selfDid, cardId }: GroupJoinRequest, link: string): Promise<string> {
    const { groupId, convId } = await ports.joinPrivacyByInvite(selfDid, link);
    markUsed(selfDid, cardId);
    relayService
      .onPrivacyGroupJoined(groupId)
      .catch(logFailure('[group-join] 隐私群入群后续失败:'));
    tellOtherDevices();
    return convId;
  }

  async function joinNormal({ groupId, ver, selfDid, cardId }: GroupJoinRequest): Promise<string> {
    const { convId, ownerDid, role } = await ports.joinGroupByInvite(groupId, ver);
    markUsed(selfDid, cardId);
    relayService.onGroupJoined(groupId, ownerDid).catch(logFailure('[group-join] 入群后续失败:'));
    ports
      .upsertMyGroupRef({ ownerDid: selfDid, groupId, role })
      .then(tellOtherDevices, logFailure('[group-join] 个人群索引写入失败(不通知其它设备):'));
    return convId;
  }

  function markUsed(did: Did, cardId: MessageRowId | undefined): void {
    if (!cardId) return;
    ports.markInviteCardUsed(did, cardId).catch(logFailure('[group-join] 邀请卡状态保存失败:'));
  }

  function tellOtherDevices(): void {
    relayService.sendMyGroupsSyncNotice().catch(logFailure('[group-join] 通知其它设备失败:'));
  }

  return {
    prepareGroupInvite,

    prepareGroupInviteCard: (invitation: GroupInvitation, cardId: MessageRowId) =>
      prepareGroupInvite(invitation, { cardId }),

    /** Whether nobody can join by it any more. Fails when the group can't be looked up. */
    async isInviteCardInvalid(invitation: GroupInvitation): Promise<boolean> {
      if (!invitation.link) return !isOpenTo(await ports.getGroup(invitation.gid), invitation.ver);
      const invite = linkOf(invitation);
      return !invite || !isOpenTo(await ports.getPrivacyGroup(invitation.gid), invite.ver);
    },

    /** Gives the group's conversation. Fails only with the joining itself. */
    completeGroupInviteJoin: (request: GroupJoinRequest): Promise<string> =>
      request.link ? joinPrivate(request, request.link) : joinNormal(request),
  };
}

const always = () => true;

/** Null when the link leads to another group, or nowhere. */
function linkOf({ gid, link }: GroupInvitation) {
  const invite = parsePrivacyInvite(link);
  return invite?.gid === gid.toLowerCase() ? invite : null;
}
