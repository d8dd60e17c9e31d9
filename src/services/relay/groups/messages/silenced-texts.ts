import { serverTimeNow } from '@/core/server-time';
import { type DidHex, normalizeDid } from '@/lib/did';
import type { GroupMember } from '@/services/groups/requests/group-types';
import { wasMuteKnown } from '@/services/groups/store/known-mutes';
import type { GroupFlowPorts } from '@/services/relay/groups/group-flow-ports';
import { isMutedIn, memberIn } from './group-members';

export type SilencedTextsPorts = Pick<GroupFlowPorts, 'account' | 'groupStore' | 'normalGroups'>;

interface StoredText {
  groupId: string;
  senderDidHex: DidHex;
  role: GroupMember['role'];
  ts: number;
}

/**
 * Stores refuse what muted people write, and mostly that is enough. Should one keep it all the same:
 *
 *     written before this phone knew of the mute ... shown
 *     since then, and the mute still holds ......... not shown
 *     since then, but it was lifted unheard ........ shown, also if there is another one by now
 */
export function createSilencedTexts({ account, groupStore, normalGroups }: SilencedTextsPorts) {
  /** By group. What is older than the last look needs no other one. */
  const lookedAt = new Map<string, number>();

  /** Fails when nobody can tell, so that the text comes again. */
  return async function isSilenced({ groupId, senderDidHex, role, ts }: StoredText) {
    const did = account.session()?.did;
    if (!did) return false;
    const author = { memberRef: normalizeDid(senderDidHex), role };
    const isKnown = () => wasMuteKnown(did, groupId, author, ts);
    if (!(await isKnown())) return false;
    if ((lookedAt.get(groupId) ?? 0) <= ts) {
      const now = serverTimeNow();
      const { verdict } = await normalGroups.refreshGroupState(groupId, did);
      if (verdict === 'unknown') throw new Error('nobody tells whether a mute still holds');
      lookedAt.set(groupId, now);
    }
    const member = memberIn(groupStore.getGroupMembers(groupId), senderDidHex);
    return isMutedIn(groupStore, groupId, member ?? author, ts) && isKnown();
  };
}
