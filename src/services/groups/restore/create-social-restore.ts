import { serverTimeNow } from '@/core/server-clock';
import { bodyOf, type Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { createFreshRuns } from '@/lib/fresh-runs';
import { inParallel } from '@/lib/in-parallel';
import type { restoreContactsFromStore } from '@/services/contacts/contacts-sync';
import type { DeviceSession } from '@/services/e2ee/device-record';
import { deviceSince } from '@/services/groups/device-store/group-visible-from';
import type * as privacyGroups from '@/services/groups/privacy/privacy-group-service';
import type {
  GroupIndexEntry,
  MyGroupIndexEntry,
  PrivacyIndexEntry,
} from '@/services/groups/requests/group-types';
import { listMyGroups } from '@/services/groups/requests/my-group-requests';
import { listMyPrivacyGroups } from '@/services/groups/requests/my-privacy-group-requests';
import type { relayService } from '@/services/relay/relay-service';
import type * as Chats from '@/state/chats';
import { createGhostSweep } from './ghost-sweep';
import {
  createGroupIndexReconcile,
  GROUPS_AT_ONCE,
  type GroupIndexPorts,
  type RestoreTask,
} from './group-index-reconcile';

interface SocialRestorePorts extends GroupIndexPorts {
  chats: GroupIndexPorts['chats'] & Pick<typeof Chats, 'waitForLocalAccountData'>;
  relay: GroupIndexPorts['relay'] & Pick<typeof relayService, 'pullGroupNow'>;
  privacy: GroupIndexPorts['privacy'] & Pick<typeof privacyGroups, 'restoreMyPrivacyGroups'>;
  loadDeviceSession(): Promise<DeviceSession | null>;
  restoreContactsFromStore: typeof restoreContactsFromStore;
  hydrateMyProfileFromServer(did: Did): Promise<unknown>;
  hydratePrivacyPrefs(did: Did): Promise<unknown>;
}

interface RestoreOptions {
  /** Whether the identity whose data is being restored is still signed in on this device. */
  isCurrentAccount(): Promise<boolean>;
  /** The list of blocked DIDs, which may still be loading. */
  blockedSnapshot: Promise<readonly Did[]>;
}

const asNormal = (ref: MyGroupIndexEntry): GroupIndexEntry => ({ kind: 'normal', ref });
const asPrivacy = (ref: PrivacyIndexEntry): GroupIndexEntry => ({ kind: 'privacy', ref });

/**
 * Restores an identity's data from its store, after each sign-in and each start of the app:
 *
 *     normal groups ──────────────────────────────┐
 *     contacts ── own profile ── privacy settings ┴ private groups ── remove empty conversations
 *
 * What can't be restored now stays as it is on this device.
 */
export function createSocialRestore(ports: SocialRestorePorts) {
  const { groups, chats, relay, privacy, refreshGroupState } = ports;
  const index = createGroupIndexReconcile(ports);
  const sweepGhosts = createGhostSweep({
    groups,
    chats,
    privacy,
    refreshGroupState,
    removeEmptyConversation: index.removeEmptyConversation,
  });
  /** A running sync may have read the identity's list of groups before a new one was added. */
  const syncAfresh = createFreshRuns<void>();
  /** The user's identities whose list of groups couldn't be read from the server. */
  const unread = new Set<Did>();
  const withoutContacts = new Set<Did>();

  const readLater =
    ({ did }: RestoreTask, text: string) =>
    (error: unknown): undefined => {
      unread.add(did);
      return logFailure(text)(error);
    };

  const isHere = ({ groupId }: { groupId: string }): boolean => !!groups.getMyGroup(groupId);

  async function isDeviceOf(did: Did): Promise<boolean> {
    const session = await ports.loadDeviceSession().catch(() => null);
    return !!session && bodyOf(session.did) === bodyOf(did);
  }

  /** Returns the ids of all normal groups, or null if another identity has signed in. */
  async function restoreGroups(task: RestoreTask): Promise<Set<string> | null> {
    const { did, isCurrent } = task;
    if (!(await isCurrent())) return null;
    const entries = await listMyGroups(did);
    const isReady = (await isCurrent()) && (await chats.waitForLocalAccountData(did));
    if (!isReady || !(await isCurrent())) return null;

    const held = entries.filter(isHere);
    const missing = entries.filter((entry) => !isHere(entry));
    for (const { groupId, role, joinedAt, muted } of held) {
      groups.upsertMyGroup({ groupId, role, joinedAt: joinedAt || serverTimeNow(), muted });
      chats.addGroupConversation(groupId, '');
    }
    const newestFirst = held.sort((a, b) => b.joinedAt - a.joinedAt).map(({ groupId }) => groupId);
    relay.refreshGroupSubs();
    relay.recoverRestoredGroupKeys(newestFirst);
    await inParallel(GROUPS_AT_ONCE, newestFirst, async (groupId) => {
      if (!(await isCurrent())) return;
      const group = groupId.slice(0, 8);
      await refreshGroupState(groupId, did).catch(
        logFailure('[restore] 群详情恢复失败', { group }),
      );
    });
    await index.reconcileIndexEntries(task, missing.map(asNormal));
    return new Set(entries.map(({ groupId }) => groupId));
  }

  /**
   * Loads the contacts from the server. If that fails, it is tried again later, because the
   * contacts would otherwise look like strangers until the next start.
   */
  async function restoreContacts(
    { did, isCurrent }: RestoreTask,
    blocked?: Promise<readonly Did[]>,
  ): Promise<void> {
    withoutContacts.delete(did);
    await ports.restoreContactsFromStore(did, blocked, isCurrent).catch((error) => {
      withoutContacts.add(did);
      logFailure('[restore] 联系人/屏蔽恢复失败(稍后重试):')(error);
    });
  }

  async function restorePrivacyGroups(task: RestoreTask): Promise<Set<string> | null> {
    const entries = await privacy
      .restoreMyPrivacyGroups(task.did)
      .catch(readLater(task, '[restore] 隐私群恢复失败(稍后重试):'));
    if (!entries) return null;
    await index.reconcileIndexEntries(task, entries.map(asPrivacy));
    return new Set(entries.map(({ groupId }) => groupId));
  }

  /** Adds the groups that the identity has joined on another device. */
  async function syncGroups(task: RestoreTask): Promise<void> {
    const { did, isCurrent } = task;
    const isReady = (await isCurrent()) && (await chats.waitForLocalAccountData(did));
    if (!isReady || !(await isCurrent())) return;
    const [normal, privacyRefs] = await Promise.all([listMyGroups(did), listMyPrivacyGroups(did)]);
    if (!(await isCurrent())) return;

    const entries = [...normal.map(asNormal), ...privacyRefs.map(asPrivacy)].filter(
      (entry) => !isHere(entry.ref) && !index.isPendingIndexEntry(did, entry),
    );
    await index.reconcileIndexEntries(task, entries);
    const adopted = entries.map(({ ref }) => ref).filter(isHere);
    if (adopted.length === 0 || !(await isCurrent())) return;
    const ids = adopted.map(({ groupId }) => groupId.slice(0, 8)).join(',');
    console.info('[group-index] 另一台设备的新群已入:', ids);
    relay.refreshGroupSubs();
    for (const { groupId } of adopted) void relay.pullGroupNow(groupId);
  }

  async function syncGroupsFromIndex(did: Did): Promise<void> {
    const task = { did, isCurrent: () => isDeviceOf(did) };
    await syncAfresh(did, () => syncGroups(task)).catch(
      readLater(task, '[group-index] 群索引同步失败(稍后重试):'),
    );
  }

  return {
    syncGroupsFromIndex,

    /**
     * Restores contacts, groups, the user's profile and privacy settings from the identity's store.
     * If one part fails, the others still run.
     */
    async restoreSocialFromStore(
      did: Did,
      { isCurrentAccount: isCurrent, blockedSnapshot }: RestoreOptions,
    ): Promise<void> {
      const task = { did, isCurrent };
      unread.delete(did);
      // Stores the time of the first sign-in on this device. Groups that were joined on other
      // devices show their messages from then on, so the time must not be stored late.
      await deviceSince(did);
      const normalGroups = restoreGroups(task).catch(
        readLater(task, '[restore] 群恢复失败(稍后重试):'),
      );

      if (!(await isCurrent())) return;
      await restoreContacts(task, blockedSnapshot);

      if (!(await isCurrent())) return;
      await ports
        .hydrateMyProfileFromServer(did)
        .catch(logFailure('[restore] 我的资料恢复失败(忽略):'));

      if (!(await isCurrent())) return;
      await ports.hydratePrivacyPrefs(did).catch(logFailure('[restore] 隐私偏好恢复失败(忽略):'));

      const normal = await normalGroups;
      if (!(await isCurrent())) return;
      const privacyGroups = await restorePrivacyGroups(task);

      if (!(await isCurrent())) return;
      // Removes empty conversations of groups to which the user no longer belongs. Without the list
      // of the user's normal groups, nothing tells which these are.
      if (normal) {
        const known = new Set([...normal, ...(privacyGroups ?? [])]);
        await sweepGhosts(task, { known, privacy: privacyGroups }).catch(
          logFailure('[restore] 清理残留空会话失败(忽略):'),
        );
      }
      if (await isCurrent()) relay.refreshGroupSubs();
    },

    /**
     * Tries again to restore the contacts and groups that are still missing. If there are none,
     * this costs almost nothing, so it can run often.
     */
    async retryRestore(did: Did): Promise<void> {
      const task = { did, isCurrent: () => isDeviceOf(did) };
      if (withoutContacts.has(did)) await restoreContacts(task);
      if (unread.delete(did)) await syncGroupsFromIndex(did);
      await index.retryPendingIndexEntries(task);
    },
  };
}
