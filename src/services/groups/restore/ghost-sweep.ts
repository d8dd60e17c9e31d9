import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { inParallel } from '@/lib/in-parallel';
import type { Conversation } from '@/services/chat/chat-records';
import { getGk, readGkState } from '@/services/groups/privacy/privacy-gk';
import type { GhostCandidate, MembershipVerdict } from '@/services/groups/requests/group-types';
import { toHex } from '@/services/store/bytes';
import { GROUPS_AT_ONCE, type GroupIndexPorts, type RestoreTask } from './group-index-reconcile';

type Verdict = MembershipVerdict['verdict'];

/** The ids of the groups in the list that the identity keeps at its store. */
interface IndexedGroups {
  known: ReadonlySet<string>;
  /** Null if the list of private groups couldn't be read. */
  privacy: ReadonlySet<string> | null;
}

interface GhostSweepPorts extends Pick<GroupIndexPorts, 'refreshGroupState'> {
  groups: Pick<GroupIndexPorts['groups'], 'getMyGroup'>;
  chats: { getConversations(): readonly Conversation[] };
  privacy: Pick<GroupIndexPorts['privacy'], 'verifyPrivacyMembership'>;
  removeEmptyConversation(task: RestoreTask, groupId: string): Promise<boolean>;
}

/**
 * Removes an empty conversation if its group is neither on this device nor in the identity's list
 * of groups, and the identity isn't a member any more.
 */
export function createGhostSweep(ports: GhostSweepPorts) {
  const { groups, chats, privacy, refreshGroupState, removeEmptyConversation } = ports;

  async function verify(
    { did, isCurrent }: RestoreTask,
    { groupId, kind }: GhostCandidate,
    indexed: IndexedGroups,
  ): Promise<Verdict> {
    if (!(await isCurrent())) return 'unknown';
    if (kind === 'normal') return (await refreshGroupState(groupId, did)).verdict;
    const verdict = await verdictWithoutStore(did, groupId, indexed);
    if (verdict) return verdict;
    const identity = await getGk(did, groupId);
    if (!identity) return 'unknown';
    return (await privacy.verifyPrivacyMembership(groupId, toHex(identity.sign.publicKey))).verdict;
  }

  return async function sweepGhosts(task: RestoreTask, indexed: IndexedGroups): Promise<void> {
    const isGhost = ({ groupId }: GhostCandidate): boolean =>
      !groups.getMyGroup(groupId) && !indexed.known.has(groupId);
    const ghosts = chats.getConversations().flatMap(candidatesFrom).filter(isGhost);

    await inParallel(GROUPS_AT_ONCE, ghosts, async (ghost) => {
      const group = ghost.groupId.slice(0, 8);
      const verdict = await verify(task, ghost, indexed).catch(() => 'unknown');
      if (verdict !== 'gone') return;
      const isRemoved = await removeEmptyConversation(task, ghost.groupId).catch(
        logFailure('[group-index] 清理残留空会话失败', { group }),
      );
      if (isRemoved) console.info('[group-index] 清理残留空会话', { group });
    });
  };
}

const candidatesFrom = ({ kind, groupId, messages, hasMore }: Conversation): GhostCandidate[] => {
  const isGroup = kind === 'group' || kind === 'privacy';
  if (!isGroup || !groupId || messages.length > 0 || hasMore) return [];
  return [{ groupId, kind: kind === 'group' ? 'normal' : kind }];
};

/**
 * Returns null if this device has the identity's keys in the private group, because then the
 * group's store can be asked. Without keys, the identity counts as gone if the group is missing in
 * its list of groups. If the keys or the list can't be read, the answer is "unknown".
 */
async function verdictWithoutStore(
  did: Did,
  groupId: string,
  { privacy }: IndexedGroups,
): Promise<Verdict | null> {
  const state = await readGkState(did, groupId);
  if (state === 'present') return null;
  return state === 'absent' && privacy && !privacy.has(groupId) ? 'gone' : 'unknown';
}
