import { serverTimeNow } from '@/core/server-clock';
import { t } from '@/i18n/i18n';
import { bodyOf, type Did, didHex } from '@/lib/did';
import { logFailure, nothingIfDamaged } from '@/lib/errors';
import { inParallel } from '@/lib/in-parallel';
import { createKeyedQueue } from '@/lib/keyed-queue';
import { createSharedRuns } from '@/lib/shared-runs';
import {
  deviceSince,
  setGroupVisibleFrom,
} from '@/services/groups/device-store/group-visible-from';
import type { GroupsStore } from '@/services/groups/device-store/groups-store';
import type * as normalGroups from '@/services/groups/normal/normal-group-service';
import { noteUnaskedGroup } from '@/services/groups/normal/unasked-groups';
import type * as privacyGroups from '@/services/groups/privacy/privacy-group-service';
import { cachedGroupMembers } from '@/services/groups/requests/group-roster';
import type {
  GroupIndexEntry,
  GroupRole,
  PendingIndexRecord,
} from '@/services/groups/requests/group-types';
import { deleteMyGroupRef } from '@/services/groups/requests/my-group-requests';
import type { relayService } from '@/services/relay/relay-service';
import type * as Chats from '@/state/chats';
import { kvGet, kvRemove, kvSet } from '@/state/persist';

/** How many groups are looked up at the same time. */
export const GROUPS_AT_ONCE = 3;
/**
 * After each failed attempt to restore a group, more of the next retries skip it, but at most this
 * many.
 */
const MOST_SKIPS = 29;
/**
 * How long a group's store must report that the membership is over before the group is removed from
 * the identity's list. The list may be the only way back into the group, and may hold the only copy
 * of the identity's keys there.
 */
const OVER_AFTER_MS = 30 * 24 * 3_600_000;

/** The identity whose groups are restored. The work stops once `isCurrent` is false. */
export interface RestoreTask {
  did: Did;
  /** Whether the identity is still signed in on this device. */
  isCurrent(): Promise<boolean>;
}

export interface GroupIndexPorts extends Pick<typeof normalGroups, 'refreshGroupState'> {
  groups: Pick<GroupsStore, 'getMyGroup' | 'upsertMyGroup'>;
  chats: Pick<
    typeof Chats,
    | 'addGroupConversation'
    | 'appendSystemMessage'
    | 'getConversations'
    | 'removeGroupConversationIfEmpty'
    | 'reviveConv'
  >;
  relay: Pick<typeof relayService, 'recoverRestoredGroupKeys' | 'refreshGroupSubs'>;
  privacy: Pick<
    typeof privacyGroups,
    'refreshPrivacyGroupState' | 'restorePrivacyKeys' | 'verifyPrivacyMembership'
  >;
}

/**
 * Adds the groups that are in the identity's own list but not on this device. Each group's store is
 * asked whether the identity is a member:
 *
 *     member ......... the group is added to this device
 *     gone ........... an empty conversation is removed, and after a month the entry in the list
 *     unknown ........ the store is asked again, after longer and longer breaks
 */
export function createGroupIndexReconcile(ports: GroupIndexPorts) {
  const { groups, chats, relay, refreshGroupState, privacy } = ports;
  const pending = new Map<Did, Map<string, PendingIndexRecord>>();
  const retries = createSharedRuns<void>();
  const inTurn = createKeyedQueue();

  const isHere = ({ ref }: GroupIndexEntry): boolean => !!groups.getMyGroup(ref.groupId);

  async function verify({ did, isCurrent }: RestoreTask, entry: GroupIndexEntry) {
    if (!(await isCurrent())) return null;
    const { groupId } = entry.ref;
    return entry.kind === 'normal'
      ? refreshGroupState(groupId, did)
      : privacy.verifyPrivacyMembership(groupId, entry.ref.signPub);
  }

  /**
   * Saves what this device must know before it shows the group. Returns the user's role there, or
   * undefined if the keys of a private group can't be restored.
   */
  async function prepare(did: Did, { kind, ref }: GroupIndexEntry): Promise<GroupRole | undefined> {
    const { groupId } = ref;
    await setGroupVisibleFrom(did, groupId, await deviceSince(did));
    if (kind === 'privacy') return privacy.restorePrivacyKeys(did, ref);
    // The devices that were there when the user was added have noted this. Calls in the group would
    // otherwise ring here, even if the user allows only contacts to call.
    if (wasAdded(groupId, did)) await noteUnaskedGroup(did, groupId);
    return ref.role;
  }

  async function adopt(task: RestoreTask, entry: GroupIndexEntry, name = ''): Promise<void> {
    const { did, isCurrent } = task;
    if (!(await isCurrent())) return;
    const role = await prepare(did, entry);
    const since = await deviceSince(did);
    if (!role || !(await isCurrent())) return;
    showChat(entry, name, since);
    // This comes after the chat's first line. If the app ended in between, the next start would take
    // the group for complete, and the list of chats would lack it.
    const { groupId, joinedAt } = entry.ref;
    const group = { groupId, role, joinedAt: joinedAt || serverTimeNow() };
    if (entry.kind === 'privacy') {
      groups.upsertMyGroup(group);
      privacy.refreshPrivacyGroupState(groupId).catch(() => {});
    } else {
      groups.upsertMyGroup({ ...group, muted: entry.ref.muted });
      relay.refreshGroupSubs();
      relay.recoverRestoredGroupKeys([groupId]);
    }
  }

  function showChat(entry: GroupIndexEntry, name: string, since: number): void {
    const { groupId, joinedAt } = entry.ref;
    const id =
      entry.kind === 'privacy'
        ? chats.addGroupConversation(groupId, t('隐私群'), entry.kind)
        : chats.addGroupConversation(groupId, name);
    chats.reviveConv(id);
    // The chat list shows only conversations with messages, so an empty one gets a system line.
    const { messages = [], hasMore } =
      chats.getConversations().find((each) => each.id === id) ?? {};
    if (messages.length > 0 || hasMore) return;
    const line = joinedAt > since ? entryLine(entry) : t('此设备从现在起显示群消息');
    const time = Math.min(Math.max(joinedAt, since), serverTimeNow());
    if (line) chats.appendSystemMessage(id, line, time);
  }

  /**
   * Removes the group's conversation if it is empty and the group isn't on this device. Returns
   * whether it was removed.
   */
  async function removeEmptyConversation(
    { isCurrent }: RestoreTask,
    groupId: string,
  ): Promise<boolean> {
    if (groups.getMyGroup(groupId) || !(await isCurrent())) return false;
    return chats.removeGroupConversationIfEmpty(groupId);
  }

  async function forget(task: RestoreTask, { kind, ref }: GroupIndexEntry): Promise<void> {
    const { groupId, rev: expectRev } = ref;
    const group = groupId.slice(0, 8);
    if (!(await task.isCurrent())) return;
    if (await isOverForLong(task.did, groupId)) {
      await deleteMyGroupRef({ ownerDid: task.did, groupId, groupType: kind, expectRev }).then(
        (deleted) => console.info('[group-index] 已离开的群,删除索引', { group, deleted }),
        logFailure('[group-index] 删除索引失败(下次冷启动重试)', { group }),
      );
    }
    await removeEmptyConversation(task, groupId).catch(
      logFailure('[group-index] 清理空会话失败', { group }),
    );
  }

  /**
   * Asks the group's server whether the user is still a member, and adds the group to this device
   * or forgets it. Returns false if this has to be tried again. Only one restore at a time handles
   * a group, because otherwise one could act on an answer that another has made outdated.
   */
  const settle = (task: RestoreTask, entry: GroupIndexEntry): Promise<boolean> =>
    inTurn(`${task.did}:${keyOf(entry)}`, async () => isHere(entry) || decide(task, entry));

  async function decide(task: RestoreTask, entry: GroupIndexEntry): Promise<boolean> {
    const group = entry.ref.groupId.slice(0, 8);
    const answer = await verify(task, entry).catch(
      logFailure('[group-index] 核实失败,稍后重试', { group }),
    );
    if (answer?.verdict === 'member') {
      await kvRemove(overKey(task.did, entry.ref.groupId)).catch(() => {});
      await adopt(task, entry, answer.name).catch(
        logFailure('[group-index] 恢复群失败', { group }),
      );
    } else if (answer?.verdict === 'gone') await forget(task, entry);
    else return false;
    // If another identity has signed in meanwhile, `adopt` or `forget` may have done nothing, so
    // the caller has to try again later.
    return task.isCurrent();
  }

  async function retry(task: RestoreTask): Promise<void> {
    const waiting = pending.get(task.did) ?? new Map<string, PendingIndexRecord>();
    await inParallel(GROUPS_AT_ONCE, [...waiting.entries()], async ([key, record]) => {
      if (isHere(record.entry)) waiting.delete(key);
      else if (record.skip > 0) record.skip -= 1;
      else if (await settle(task, record.entry)) {
        waiting.delete(key);
      } else {
        record.failures += 1;
        record.skip = Math.min(2 ** record.failures - 1, MOST_SKIPS);
      }
    });
  }

  return {
    removeEmptyConversation,

    async reconcileIndexEntries(
      task: RestoreTask,
      entries: readonly GroupIndexEntry[],
    ): Promise<void> {
      const waiting = pending.get(task.did) ?? new Map<string, PendingIndexRecord>();
      pending.set(task.did, waiting);
      const missing = entries.filter((entry) => !isHere(entry));
      await inParallel(GROUPS_AT_ONCE, missing, async (entry) => {
        if (await settle(task, entry)) waiting.delete(keyOf(entry));
        else waiting.set(keyOf(entry), { entry, failures: 0, skip: 0 });
      });
    },

    /**
     * Tries once more to restore the groups whose stores haven't said whether the identity is a
     * member. A call while another one is running gets the same result.
     */
    retryPendingIndexEntries: (task: RestoreTask): Promise<void> =>
      retries.run(task.did, () => retry(task)),

    isPendingIndexEntry: (did: Did, entry: GroupIndexEntry): boolean =>
      !!pending.get(did)?.has(keyOf(entry)),
  };
}

/**
 * The first line in the chat of a group that the user has joined on another device. The chat on
 * that device begins with the same line. Owners of a normal group get none here, because theirs is
 * a message to all members.
 */
function entryLine({ kind, ref }: GroupIndexEntry): string | null {
  if (kind === 'privacy') return t('隐私群已创建 · 成员身份互相隐藏');
  return ref.role === 'owner' ? null : t('你加入了群聊');
}

/** Whether the group's owner has added the user, who hasn't joined by a link or an application. */
const wasAdded = (groupId: string, did: Did): boolean =>
  cachedGroupMembers(groupId, did).some(
    ({ memberRef, role, source = '' }) =>
      bodyOf(memberRef) === bodyOf(did) &&
      role !== 'owner' &&
      ['create', 'owner-add'].includes(source),
  );

const overKey = (did: Did, groupId: string): string => `group-over.${didHex(did)}.${groupId}`;

async function isOverForLong(did: Did, groupId: string): Promise<boolean> {
  const key = overKey(did, groupId);
  const since = await kvGet(key).catch(nothingIfDamaged);
  if (typeof since === 'number') return serverTimeNow() - since >= OVER_AFTER_MS;
  await kvSet(key, serverTimeNow()).catch(logFailure('[group-index] 群结束时间保存失败:'));
  return false;
}

const keyOf = ({ kind, ref }: GroupIndexEntry): string => `${kind}:${ref.groupId}`;
