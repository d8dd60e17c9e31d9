import { serverTimeNow } from '@/core/server-clock';
import type { Did } from '@/lib/did';
import { wasMuteKnown } from '@/services/groups/device-store/known-mutes';
import type { GroupMember } from '@/services/groups/requests/group-types';
import type { GroupFlowPorts } from '@/services/relay/groups/group-flow-ports';
import { isMutedIn, memberIn } from '@/services/relay/groups/group-members';

export type SilencedTextsPorts = Pick<GroupFlowPorts, 'account' | 'groupStore' | 'normalGroups'>;

interface StoredText {
  groupId: string;
  senderDid: Did;
  role: GroupMember['role'];
  ts: number;
}

/**
 * Hides texts of muted people. Stores refuse most of them, so this only matters if one was kept:
 *
 *     written before this phone knew of the mute ... shown
 *     written later, and the mute still holds ...... not shown
 *     written later, but the mute was lifted ....... shown, even if a new mute holds by now
 *
 * A mute without an end hides only texts of the last minute: when an older one was written, the
 * mute may have been lifted for a while.
 */
export function createSilencedTexts({ account, groupStore, normalGroups }: SilencedTextsPorts) {
  /**
   * When the store was last asked who is muted in each group. It isn't asked again for texts that
   * were written before that.
   */
  const lookedAt = new Map<string, number>();

  /**
   * Whether a text from the group's store must stay hidden, because its sender was muted. Fails if
   * the store doesn't say who is muted, so that the text is pulled again later.
   */
  return async function isSilenced({ groupId, senderDid, role, ts }: StoredText) {
    const did = account.session()?.did;
    if (!did) return false;
    const author = { memberRef: senderDid, role };
    const isKnown = () => wasMuteKnown(did, groupId, author, ts);
    if (!(await isKnown())) return false;
    if ((lookedAt.get(groupId) ?? 0) <= ts) {
      const now = serverTimeNow();
      const { verdict } = await normalGroups.refreshGroupState(groupId, did);
      if (verdict === 'unknown') throw new Error('unable to check whether a mute has ended');
      lookedAt.set(groupId, now);
    }
    const member = memberIn(groupStore.getGroupMembers(groupId), senderDid);
    return isMutedIn(groupStore, groupId, member ?? author, ts) && isKnown();
  };
}
