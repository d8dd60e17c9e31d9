import { hexToBytes } from '@noble/hashes/utils.js';
import { serverTimeNow } from '@/core/server-clock';
import { t } from '@/i18n/i18n';
import type { Did } from '@/lib/did';
import { CodedError, logFailure } from '@/lib/errors';
import { loadRemarkPdk } from '@/services/account/remark-key';
import type { GroupIdentity } from '@/services/crypto';
import { openMyGk } from '@/services/crypto/social-crypto';
import type { GroupsStore } from '@/services/groups/device-store/groups-store';
import type {
  GroupRole,
  MembershipVerdict,
  PrivacyIndexEntry,
} from '@/services/groups/requests/group-types';
import { listMyPrivacyGroups } from '@/services/groups/requests/my-privacy-group-requests';
import {
  checkPrivacyMember,
  getPrivacyGroup,
} from '@/services/groups/requests/privacy-group-requests';
import { checkSignedIn } from '@/services/groups/signed-in';
import { toHex } from '@/services/store/bytes';
import type * as Chats from '@/state/chats';
import type { IdentityContext } from '@/state/identity-context';
import { putGk, putGroupOwnerAnon } from './privacy-gk';

/** The identity's keys in a group, and the key of the group's owner. */
export interface PrivacyStay {
  gk: GroupIdentity;
  ownerAnon: string;
}

export interface PrivacyGroupRestorePorts {
  authSnapshot: IdentityContext['authSnapshot'];
  groups: Pick<GroupsStore, 'getMyGroup' | 'upsertMyGroup'>;
  chats: Pick<typeof Chats, 'addGroupConversation'>;
  refreshPrivacyGroupState(groupId: string): Promise<unknown>;
}

/** Restores private groups on a new device with the encrypted keys that the store keeps. */
export function createPrivacyGroupRestore(ports: PrivacyGroupRestorePorts) {
  const { authSnapshot, groups, chats, refreshPrivacyGroupState } = ports;

  async function restoreKeys(
    did: Did,
    dataKey: Uint8Array,
    entry: PrivacyIndexEntry,
  ): Promise<GroupRole | undefined> {
    const { groupId } = entry;
    const stay = openEntry(dataKey, entry);
    if (!stay) return undefined;
    await putGk(did, groupId, stay.gk);
    await putGroupOwnerAnon(did, groupId, stay.ownerAnon);
    checkSignedIn(authSnapshot, did);
    return roleIn(stay);
  }

  /**
   * Saves the identity's keys for a group on this device. Returns the identity's role there, or
   * undefined if the store has no keys for the group, or they can't be decrypted or saved.
   */
  const tryRestoreKeys: typeof restoreKeys = (did, dataKey, entry) =>
    restoreKeys(did, dataKey, entry).catch(
      logFailure('[privacyGroup] keys not restored:', { group: entry.groupId.slice(0, 8) }),
    );

  return {
    /**
     * Restores the user's keys for the private groups on this device from the encrypted copies at
     * the store. Returns the identity's list of private groups, or null if the key that decrypts
     * the copies is missing. The caller adds the groups that this device lacks.
     */
    async restoreMyPrivacyGroups(did: Did): Promise<PrivacyIndexEntry[] | null> {
      const dataKey = await loadRemarkPdk(did);
      if (!dataKey) return null;
      const entries = await listMyPrivacyGroups(did);
      for (const entry of entries) {
        const { groupId, joinedAt } = entry;
        const role = groups.getMyGroup(groupId) && (await tryRestoreKeys(did, dataKey, entry));
        if (!role) continue;
        groups.upsertMyGroup({ groupId, role, joinedAt: joinedAt || serverTimeNow() });
        chats.addGroupConversation(groupId, t('隐私群'), 'privacy');
        refreshPrivacyGroupState(groupId).catch(() => {});
      }
      return entries;
    },

    /**
     * Fetches the identity's keys for a private group, if one of the identity's devices has saved
     * them at the store.
     */
    async findSealedStay(did: Did, groupId: string): Promise<PrivacyStay | null> {
      const entry = (await listMyPrivacyGroups(did)).find((each) => each.groupId === groupId);
      if (!entry?.myGkEnc) return null;
      const dataKey = await loadRemarkPdk(did);
      // This device can't decrypt the keys, but another one can. If they counted as missing, new
      // ones would replace them, and an owner would lose the group.
      if (!dataKey) throw new CodedError('ERR_PRIVACY_IDENTITY_UNAVAILABLE');
      try {
        return openEntry(dataKey, entry);
      } catch (error) {
        // None of the identity's devices can decrypt the keys that the store keeps for this group,
        // so they count as missing.
        logFailure('[privacyGroup] 索引中的群身份无法解封:')(error);
        return null;
      }
    },

    /**
     * Restores the user's keys for one private group, which this device may lack. Returns the user's
     * role there, or undefined if the keys can't be restored.
     */
    async restorePrivacyKeys(did: Did, entry: PrivacyIndexEntry): Promise<GroupRole | undefined> {
      const dataKey = await loadRemarkPdk(did);
      return dataKey ? tryRestoreKeys(did, dataKey, entry) : undefined;
    },

    async verifyPrivacyMembership(groupId: string, signPubHex: string): Promise<MembershipVerdict> {
      if (!signPubHex) return { verdict: 'unknown' };
      const answers = await Promise.all([
        checkPrivacyMember(groupId, hexToBytes(signPubHex)),
        getPrivacyGroup(groupId),
      ]).catch(logFailure(`[privacyGroup] 核实隐私群成员失败 group=${groupId.slice(0, 8)}`));
      if (!answers) return { verdict: 'unknown' };
      const [{ exists, status }, group] = answers;
      // Stores keep dissolved groups, so a missing group means that the store has lost its data or
      // is another one. After "gone", the only copy of the user's keys for this group could be
      // deleted.
      if (!group) return { verdict: 'unknown' };
      const isMember = !group.dissolved && exists && status === 'active';
      return { verdict: isMember ? 'member' : 'gone' };
    },
  };
}

export const roleIn = ({ gk, ownerAnon }: PrivacyStay): GroupRole =>
  toHex(gk.sign.publicKey) === ownerAnon ? 'owner' : 'member';

/**
 * Decrypts the user's keys for a private group, from its entry in the identity's list of groups.
 * Null if the entry has none.
 */
function openEntry(
  dataKey: Uint8Array,
  { groupId, myGkEnc }: PrivacyIndexEntry,
): PrivacyStay | null {
  if (!myGkEnc) return null;
  const { gk, ownerAnon } = openMyGk(dataKey, hexToBytes(myGkEnc), groupId);
  return { gk, ownerAnon: toHex(ownerAnon) };
}
