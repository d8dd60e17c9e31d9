import { GROUP_KEY_STEP } from '@/core/build-config';
import { serverTimeNow } from '@/core/server-time';
import { t } from '@/i18n/i18n';
import { bodyOf, type Did } from '@/lib/did';
import { CodedError, logFailure } from '@/lib/errors';
import { createSharedRuns } from '@/lib/shared-runs';
import { loadRemarkPdk } from '@/services/account/remark-key';
import type { GroupIdentity } from '@/services/crypto';
import { genGk, newGroupKey, sealMyGk } from '@/services/crypto/social-crypto';
import { getGroupKey, putGroupKey } from '@/services/groups/keys/group-keyring';
import { setPrivacyKeyStep } from '@/services/groups/keys/privacy-key-step';
import { newGroupId } from '@/services/groups/normal/group-id';
import type { PrivacyInvite } from '@/services/groups/requests/group-types';
import { upsertMyPrivacyGroupRef } from '@/services/groups/requests/my-privacy-group-requests';
import {
  checkPrivacyMember,
  createPrivacyGroup,
  getPrivacyGroup,
  registerAnonMember,
  updatePrivacyGroup,
} from '@/services/groups/requests/privacy-group-requests';
import { makeInviteToken } from '@/services/groups/requests/privacy-invite-requests';
import { hexToBytes, toHex } from '@/services/store/bytes';
import { getGk, putGk, putGroupOwnerAnon, readGkState } from './privacy-gk';
import { createPrivacyGroupExit, type PrivacyGroupExitPorts } from './privacy-group-exit';
import { createPrivacyGroupRefresh, type PrivacyGroupRefreshPorts } from './privacy-group-refresh';
import { createPrivacyGroupRestore, type PrivacyGroupRestorePorts } from './privacy-group-restore';
import { encodePrivacyInvite, parsePrivacyInvite } from './privacy-invite-link';
import { capturePrivacyInviteLinkWrite, savePrivacyInviteLink } from './privacy-invite-store';

const MEMBER_CAP = 500;
const FIRST_EPOCH = 1;
const FIRST_INVITE = 1;

interface EntryPorts {
  chats: {
    addGroupConversation(groupId: string, name: string, kind: 'privacy'): string;
    appendSystemMessage(id: string, text: string): void;
  };
}

type PrivacyGroupServicePorts = EntryPorts &
  PrivacyGroupExitPorts &
  PrivacyGroupRefreshPorts &
  Omit<PrivacyGroupRestorePorts, 'refreshPrivacyGroupState'>;

interface MetaPatch {
  name?: string;
  /** Empty: none any more. */
  avatarRef?: string;
  /** Sealed. */
  announcementEnc?: string;
}

type Entered = { groupId: string; convId: string };

/**
 * What the identity does with groups whose members don't know each other. In each it has keys of its
 * own, made for that group alone, and nothing that leaves the phone ties them to its DID:
 *
 *     create ... keys, group at the store, sealed copy for the other devices, conversation
 *     join ..... the same, with a link that the owner has signed; members then send the group key
 *     leave .... asks the store, tells the own devices, forgets the group
 *
 * Keys are kept before the store hears of them, so that an interrupted step can be taken again.
 */
export function createPrivacyGroupService(ports: PrivacyGroupServicePorts) {
  const { groups, chats, setGroupAvatarRef } = ports;
  const joins = createSharedRuns<Entered>();
  const exit = createPrivacyGroupExit(ports);
  const refresh = createPrivacyGroupRefresh(ports);
  const { refreshPrivacyGroupState } = refresh;
  const restore = createPrivacyGroupRestore({ groups, chats, refreshPrivacyGroupState });

  function enter(
    groupId: string,
    name: string,
    role: 'owner' | 'member',
    joinedAt: number,
  ): string {
    groups.upsertMyGroup({ groupId, role, joinedAt });
    return chats.addGroupConversation(groupId, name || t('隐私群'), 'privacy');
  }

  const greet = (convId: string) =>
    chats.appendSystemMessage(convId, t('隐私群已创建 · 成员身份互相隐藏'));

  /** With new keys in place of the own ones, an owner would lose the group. */
  async function findIdentity(did: Did, groupId: string): Promise<GroupIdentity | null> {
    const held = await getGk(did, groupId);
    if (held) return held;
    if ((await readGkState(did, groupId)) !== 'absent') {
      throw new CodedError('ERR_PRIVACY_IDENTITY_UNAVAILABLE');
    }
    return restore.findSealedIdentity(did, groupId);
  }

  async function join(did: Did, { gid: groupId, ownerAnon, name, ...token }: PrivacyInvite) {
    const held = groups.getMyGroup(groupId);
    const known = await findIdentity(did, groupId);
    // Offline, a group that is here stays. One that isn't may never have been joined.
    const orHeld = (error: unknown) => {
      if (!held) throw error;
      return true;
    };
    const isMember = known && (await amIStillMember(groupId, known).catch(orHeld));
    if (isMember && held) {
      return { groupId, convId: enter(groupId, name, held.role, held.joinedAt) };
    }
    if (known && !isMember) await exit.forgetStay(did, groupId);

    const identity = isMember ? known : genGk();
    const joinedAt = serverTimeNow();
    await putGk(did, groupId, identity);
    await putGroupOwnerAnon(did, groupId, ownerAnon);
    if (!isMember) await registerAnonMember(groupId, identity, token);
    await keepForOwnDevices(did, groupId, identity, hexToBytes(ownerAnon));
    const role = toHex(identity.sign.publicKey) === ownerAnon ? 'owner' : 'member';
    const convId = enter(groupId, name, role, joinedAt);
    greet(convId);
    return { groupId, convId };
  }

  return {
    ...exit,
    ...refresh,
    ...restore,
    amIStillMember,

    /** With the group id of an attempt that failed, it goes on. */
    async createPrivacyGroup(
      did: Did,
      name: string,
      avatarUrl?: string,
      groupId = newGroupId(),
    ): Promise<Entered> {
      const isLinkWanted = capturePrivacyInviteLinkWrite(did, groupId);
      const owner = (await getGk(did, groupId)) ?? genGk();
      const ownerAnon = toHex(owner.sign.publicKey);
      const joinedAt = serverTimeNow();
      await putGk(did, groupId, owner);
      await putGroupOwnerAnon(did, groupId, ownerAnon);
      if (!(await getGroupKey(did, groupId, FIRST_EPOCH))) {
        await putGroupKey(did, groupId, FIRST_EPOCH, newGroupKey());
      }
      if (GROUP_KEY_STEP) await setPrivacyKeyStep(did, groupId, FIRST_EPOCH);

      const founding = { groupId, ownerGk: owner, name, memberCap: MEMBER_CAP, avatarUrl };
      await createPrivacyGroup(founding);
      await keepForOwnDevices(did, groupId, owner, owner.sign.publicKey);
      const convId = enter(groupId, name, 'owner', joinedAt);

      const link = buildPrivacyInviteLink(owner, groupId, name);
      await savePrivacyInviteLink(did, groupId, FIRST_INVITE, ownerAnon, link, isLinkWanted).catch(
        logFailure('[privacyGroup] 初始邀请保存失败', { groupId }),
      );
      greet(convId);
      return { groupId, convId };
    },

    /** Two taps on one link join once. */
    async joinPrivacyByInvite(did: Did, link: string): Promise<Entered> {
      const invite = parsePrivacyInvite(link);
      if (!invite) throw new CodedError('ERR_INVITE_INVALID', '隐私群邀请链接无效');
      return joins.run(`${bodyOf(did)}:${invite.gid}`, () => join(did, invite));
    },

    /** Keeps what isn't given. Only the owner's keys will do. */
    async updatePrivacyGroupMeta(did: Did, groupId: string, patch: MetaPatch): Promise<void> {
      const owner = await getGk(did, groupId);
      if (!owner) throw new Error('无本群匿名密钥(gk),无法改群元数据');
      const group = await getPrivacyGroup(groupId);
      const { name = group?.name ?? '', avatarRef = group?.avatarRef } = patch;
      const { announcementEnc = group?.announcementEnc } = patch;
      const change = {
        groupId,
        name,
        avatarUrl: avatarRef,
        announcementEnc,
        descriptionEnc: group?.descriptionEnc,
        metaVersion: (group?.metaVersion ?? 0) + 1,
      };
      await updatePrivacyGroup(change, owner);

      const conversation = chats.conversationIdForGroup(groupId);
      if (patch.name && conversation) chats.updateRemark(conversation, patch.name);
      if (patch.avatarRef !== undefined) setGroupAvatarRef(groupId, patch.avatarRef);
    },
  };
}

export function buildPrivacyInviteLink(
  owner: GroupIdentity,
  groupId: string,
  name: string,
  ver = FIRST_INVITE,
  expiry = 0,
): string {
  const token = makeInviteToken(owner, groupId, ver, expiry);
  return encodePrivacyInvite({
    gid: groupId,
    ownerAnon: toHex(owner.sign.publicKey),
    name,
    ...token,
  });
}

async function amIStillMember(groupId: string, { sign }: GroupIdentity): Promise<boolean> {
  const { exists, status } = await checkPrivacyMember(groupId, sign.publicKey);
  return exists && status === 'active';
}

/** The identity's other devices find the group by this, and their keys in it. */
async function keepForOwnDevices(
  did: Did,
  groupId: string,
  gk: GroupIdentity,
  ownerAnon: Uint8Array,
): Promise<void> {
  const dataKey = await loadRemarkPdk(did);
  if (!dataKey) {
    const group = groupId.slice(0, 8);
    console.warn(`[privacyGroup] 无备注 PDK → 跳过 my_gk_enc(该群换机恢复需重进)group=${group}`);
  }
  const myGkEnc = dataKey ? sealMyGk(dataKey, gk, ownerAnon, groupId) : undefined;
  await upsertMyPrivacyGroupRef({ groupId, gk, myGkEnc });
}
