import { hexToBytes } from '@noble/hashes/utils.js';
import { GROUP_KEY_STEP } from '@/core/build-config';
import { serverTimeNow } from '@/core/server-clock';
import { t } from '@/i18n/i18n';
import { bodyOf, type Did } from '@/lib/did';
import { CodedError, logFailure } from '@/lib/errors';
import { createSharedRuns } from '@/lib/shared-runs';
import { loadRemarkPdk } from '@/services/account/remark-key';
import type { GroupIdentity } from '@/services/crypto';
import { genGk, newGroupKey, sealMyGk } from '@/services/crypto/social-crypto';
import { forgetStay } from '@/services/groups/forget-group';
import { getGroupKey, putGroupKey } from '@/services/groups/keys/group-keyring';
import { setPrivacyKeyStep } from '@/services/groups/keys/privacy-key-step';
import { confirmGroupWrite, isPatchApplied } from '@/services/groups/normal/group-exit';
import { newGroupId } from '@/services/groups/normal/group-id';
import type { MyGroupRef, PrivacyInvite } from '@/services/groups/requests/group-types';
import { upsertMyPrivacyGroupRef } from '@/services/groups/requests/my-privacy-group-requests';
import {
  checkPrivacyMember,
  createPrivacyGroup,
  getPrivacyGroup,
  registerAnonMember,
  updatePrivacyGroup,
} from '@/services/groups/requests/privacy-group-requests';
import { makeInviteToken } from '@/services/groups/requests/privacy-invite-requests';
import { checkSignedIn } from '@/services/groups/signed-in';
import { toHex } from '@/services/store/bytes';
import type * as Chats from '@/state/chats';
import { getGk, getGroupOwnerAnon, putGk, putGroupOwnerAnon, readGkState } from './privacy-gk';
import { createPrivacyGroupExit, type PrivacyGroupExitPorts } from './privacy-group-exit';
import { createPrivacyGroupRefresh, type PrivacyGroupRefreshPorts } from './privacy-group-refresh';
import {
  createPrivacyGroupRestore,
  type PrivacyGroupRestorePorts,
  type PrivacyStay,
  roleIn,
} from './privacy-group-restore';
import { encodePrivacyInvite, isSignedByOwner, parsePrivacyInvite } from './privacy-invite-link';
import { capturePrivacyInviteLinkWrite, savePrivacyInviteLink } from './privacy-invite-store';

const MEMBER_CAP = 500;
const FIRST_EPOCH = 1;
const FIRST_INVITE = 1;

interface EntryPorts {
  chats: Pick<typeof Chats, 'addGroupConversation' | 'appendSystemMessage' | 'reviveConv'>;
}

type PrivacyGroupServicePorts = EntryPorts &
  PrivacyGroupExitPorts &
  PrivacyGroupRefreshPorts &
  Omit<PrivacyGroupRestorePorts, 'refreshPrivacyGroupState'>;

interface MetaPatch {
  name?: string;
  /** An empty text removes the picture. */
  avatarRef?: string;
  announcementEnc?: string;
}

type Entered = { groupId: string; convId: string };

/**
 * All operations on groups whose members don't know each other:
 *
 *     create ... make keys, create the group, share own keys with own devices, add the conversation
 *     join ..... the same, with a link that the owner has signed; members then send the group key
 *     leave .... ask the store, tell the own devices, forget the group
 *
 * An identity has separate keys in each such group, so that neither the members nor the group's
 * store learn its DID. The identity's own store does know its groups, because it keeps the list of
 * them for the identity's devices. This device stores the keys before it creates or joins the
 * group, so that an interrupted step can be repeated.
 */
export function createPrivacyGroupService(ports: PrivacyGroupServicePorts) {
  const { authSnapshot, groups, chats, setGroupAvatarRef } = ports;
  const joins = createSharedRuns<Entered>();
  const exit = createPrivacyGroupExit(ports);
  const refresh = createPrivacyGroupRefresh(ports);
  const { refreshPrivacyGroupState } = refresh;
  const restore = createPrivacyGroupRestore({
    authSnapshot,
    groups,
    chats,
    refreshPrivacyGroupState,
  });

  /** Saves the group, with its encrypted keys, in the list that the identity's devices share. */
  async function keepForOwnDevices(did: Did, groupId: string, stay: PrivacyStay): Promise<void> {
    const { gk, ownerAnon } = stay;
    const dataKey = await loadRemarkPdk(did);
    if (!dataKey) {
      const group = groupId.slice(0, 8);
      console.warn(`[privacyGroup] 无备注 PDK → 跳过 my_gk_enc(该群换机恢复需重进)group=${group}`);
    }
    const myGkEnc = dataKey ? sealMyGk(dataKey, gk, hexToBytes(ownerAnon), groupId) : undefined;
    // The group is added to the list of the signed-in identity, and another one may have signed in
    // meanwhile.
    checkSignedIn(authSnapshot, did);
    await upsertMyPrivacyGroupRef({ groupId, gk, myGkEnc });
  }

  function enter(did: Did, name: string, group: MyGroupRef): string {
    checkSignedIn(authSnapshot, did);
    groups.upsertMyGroup(group);
    return chats.addGroupConversation(group.groupId, name || t('隐私群'), 'privacy');
  }

  function greet(convId: string): void {
    chats.reviveConv(convId);
    chats.appendSystemMessage(convId, t('隐私群已创建 · 成员身份互相隐藏'));
  }

  /**
   * Finds the keys that the identity already has for this group. New ones must not replace them,
   * because an owner would lose the group. If the owner's public key was saved with them, it is
   * used instead of the one in the invite, which no store has checked.
   */
  async function findStay(did: Did, { gid: groupId, ownerAnon }: PrivacyInvite) {
    const gk = await getGk(did, groupId);
    if (gk) return { gk, ownerAnon: (await getGroupOwnerAnon(did, groupId)) ?? ownerAnon };
    if ((await readGkState(did, groupId)) !== 'absent') {
      throw new CodedError('ERR_PRIVACY_IDENTITY_UNAVAILABLE');
    }
    return restore.findSealedStay(did, groupId);
  }

  async function join(did: Did, invite: PrivacyInvite): Promise<Entered> {
    const { gid: groupId, ownerAnon, name } = invite;
    const held = groups.getMyGroup(groupId);
    const known = await findStay(did, invite);
    // If the store can't be reached, joining fails, except if this device already has the group:
    // then the identity counts as a member.
    const orHeld = (error: unknown) => {
      if (!held) throw error;
      return true;
    };
    const isMember = known && (await amIStillMember(groupId, known.gk).catch(orHeld));
    if (isMember && held) {
      const { role, joinedAt } = held;
      return { groupId, convId: enter(did, name, { groupId, role, joinedAt }) };
    }
    if (known && !isMember) await forgetStay(did, groupId);

    const stay = isMember ? known : { gk: genGk(), ownerAnon };
    const joinedAt = serverTimeNow();
    await putGk(did, groupId, stay.gk);
    await putGroupOwnerAnon(did, groupId, stay.ownerAnon);
    if (!isMember) await registerAnonMember(groupId, stay.gk, invite);
    await keepForOwnDevices(did, groupId, stay);
    const convId = enter(did, name, { groupId, role: roleIn(stay), joinedAt });
    greet(convId);
    return { groupId, convId };
  }

  return {
    ...exit,
    ...refresh,
    ...restore,
    amIStillMember,

    /** Creates a private group. To continue a failed attempt, pass its group id. */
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
      await keepForOwnDevices(did, groupId, { gk: owner, ownerAnon });
      const convId = enter(did, name, { groupId, role: 'owner', joinedAt });

      const link = buildPrivacyInviteLink(owner, groupId, name);
      await savePrivacyInviteLink(did, groupId, FIRST_INVITE, ownerAnon, link, isLinkWanted).catch(
        logFailure('[privacyGroup] 初始邀请保存失败', { groupId }),
      );
      greet(convId);
      return { groupId, convId };
    },

    /**
     * Joins a group by its link. A second call during the first, as by a double tap, gets the same
     * result.
     */
    async joinPrivacyByInvite(did: Did, link: string): Promise<Entered> {
      const invite = parsePrivacyInvite(link);
      if (!invite || !isSignedByOwner(invite)) {
        throw new CodedError('ERR_INVITE_INVALID', '隐私群邀请链接无效');
      }
      return joins.run(`${bodyOf(did)}:${invite.gid}`, () => join(did, invite));
    },

    /**
     * Changes the group's name, picture or announcement, which only the owner can do. Fields that
     * the patch doesn't have stay as they are.
     */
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
      await confirmGroupWrite(
        () => updatePrivacyGroup(change, owner),
        async () => isPatchApplied(await getPrivacyGroup(groupId), patch),
      );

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
