import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import type { MessageRowId } from '@/services/chat/chat-records';
import type * as normalGroups from '@/services/groups/normal/normal-group-service';
import type * as privacyGroups from '@/services/groups/privacy/privacy-group-service';
import { parsePrivacyInvite } from '@/services/groups/privacy/privacy-invite-link';
import type * as groupRequests from '@/services/groups/requests/group-requests';
import type * as indexRequests from '@/services/groups/requests/my-group-requests';
import type * as privacyRequests from '@/services/groups/requests/privacy-group-requests';
import type { relayService as relay } from '@/services/relay/relay-service';
import type { GroupInvitePreview } from '@/state/group-invite-preview';

export interface GroupInvitation {
  gid: string;
  ver: number;
  name?: string;
  count?: number;
  /**
   * A private group's invite link. Missing for a normal group, which is joined with `gid` and `ver`
   * alone.
   */
  link?: string;
}

/** "preview": the group's preview is shown. "approval": the owner has to accept new members. */
export type InvitePrepareOutcome = 'cancelled' | 'invalid' | 'approval' | 'preview';

interface PrepareOptions {
  cardId?: MessageRowId;
  /** Whether the page that asks is still open. If it isn't, the group's preview isn't shown. */
  isActive?: () => boolean;
}

export interface GroupJoinRequest extends Pick<GroupInvitePreview, 'ver' | 'link' | 'cardId'> {
  groupId: string;
  selfDid: Did;
}

export interface GroupInviteJoinPorts
  extends Pick<typeof groupRequests, 'getGroup'>,
    Pick<typeof indexRequests, 'upsertMyGroupRef'>,
    Pick<typeof normalGroups, 'joinGroupByInvite'>,
    Pick<typeof privacyGroups, 'joinPrivacyByInvite'>,
    Pick<typeof privacyRequests, 'getPrivacyGroup'> {
  relayService: Pick<
    typeof relay,
    'onGroupJoined' | 'onPrivacyGroupJoined' | 'sendMyGroupsSyncNotice'
  >;
  markInviteCardUsed(did: Did, cardId: MessageRowId): Promise<void>;
  setGroupAvatarRef(groupId: string, ref?: string | null): void;
  showPreview(preview: GroupInvitePreview): void;
}

/** The fields that normal and private groups share. */
interface InvitedGroup {
  dissolved?: boolean;
  inviteVer?: number;
}

/**
 * Whether the group exists and hasn't replaced this version of its invite, which may have expired
 * all the same.
 */
export const isOpenTo = <Group extends InvitedGroup>(
  group: Group | null,
  ver: number,
): group is Group => !!group && !group.dissolved && ver >= (group.inviteVer ?? 0);

/** Shows the group of an invitation, and lets the user join it. */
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
    // If the group can't be looked up, the invitation still holds everything needed to join.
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

  /**
   * Checks the invitation, and shows the group's preview unless the owner has to accept new
   * members. Fails if a normal group can't be looked up.
   */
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
    const { convId, ownerDid, ...mine } = await ports.joinGroupByInvite(groupId, ver);
    markUsed(selfDid, cardId);
    relayService.onGroupJoined(groupId, ownerDid).catch(logFailure('[group-join] 入群后续失败:'));
    ports
      .upsertMyGroupRef({ ownerDid: selfDid, groupId, ...mine })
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

    /**
     * Whether the group is gone or has replaced the invite. Doesn't check whether the invite has
     * expired. Fails if the group can't be looked up.
     */
    async isInviteCardInvalid(invitation: GroupInvitation): Promise<boolean> {
      if (!invitation.link) return !isOpenTo(await ports.getGroup(invitation.gid), invitation.ver);
      const invite = linkOf(invitation);
      return !invite || !isOpenTo(await ports.getPrivacyGroup(invitation.gid), invite.ver);
    },

    /**
     * Joins the group and returns its conversation. Fails only if joining itself fails, and not if
     * a later step does.
     */
    completeGroupInviteJoin: (request: GroupJoinRequest): Promise<string> =>
      request.link ? joinPrivate(request, request.link) : joinNormal(request),
  };
}

const always = () => true;

/** Null if the link is damaged or belongs to another group. */
function linkOf({ gid, link }: GroupInvitation) {
  const invite = parsePrivacyInvite(link);
  return invite?.gid === gid.toLowerCase() ? invite : null;
}
