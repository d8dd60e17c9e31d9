import { bytesToHex } from '@noble/hashes/utils.js';
import { serverTimeNow } from '@/core/server-clock';
import { logFailure } from '@/lib/errors';
import { pause } from '@/lib/wait';
import type { SendTarget } from '@/services/chat/chat-records';
import type { DeviceSession } from '@/services/e2ee/device-record';
import { getGk } from '@/services/groups/privacy/privacy-gk';
import { getPrivacyRoster } from '@/services/groups/requests/privacy-group-roster';
import { wireToGroupMessage } from '@/services/groups/wire/group-wire-message';
import type { GroupFlowPorts } from '@/services/relay/groups/group-flow-ports';
import type { GroupKeyFlows } from '@/services/relay/groups/keys/group-key-flows';
import { createOfflineSync, type OfflineSync } from '@/services/relay/sync/offline-sync';
import { runPool, SYNC_CONCURRENCY } from '@/services/relay/sync/run-pool';
import type { StoredMessage } from '@/services/store/stored-messages';
import { createDoubtReview } from './doubt-review';
import { hasHeldPages, leaveHeldPages, readGroupPages } from './group-pages';
import type { GroupReader } from './intake';
import type { NormalIntake } from './normal-intake';
import type { PrivacyIntake } from './privacy-intake';

/**
 * The pause before the store is asked again whether the senders of live messages are members.
 * Strangers can publish as many messages as they like, and must not cause a question each time.
 */
const ASK_PAUSE_MS = 2000;
/**
 * The longest pause between attempts to fetch a group's messages while its store doesn't answer.
 */
const MAX_PAUSE_MS = 15_000;
/**
 * The pauses before each attempt to fetch a group's last messages before it is removed from this
 * device. The first attempts may fail because messaging is still starting.
 */
const LAST_TRIES_MS = [0, 2000, 10_000, 30_000];

/**
 * How often a group's name and members are fetched. Each return to the app starts a sync, and the
 * store can only send the whole list of members. Nothing urgent waits for this: an open group is
 * refreshed by its screen, and after a removal the new key causes a refresh.
 */
const REFRESH_MS = 10 * 60_000;
/**
 * When a system line tells of a change, the group's name and avatar are fetched after a random
 * delay between these. A new avatar may still be uploading, and not all members should ask at the
 * same moment.
 */
const NEWS_MS = { min: 4000, max: 12_000 };

interface GroupHistoryPorts
  extends Pick<
    GroupFlowPorts,
    'account' | 'chats' | 'chatStore' | 'groupStore' | 'normalGroups' | 'privacyGroups'
  > {
  keys: Pick<GroupKeyFlows, 'keepPrivacyKeys' | 'recoverMissingGroupKey'>;
  normal: Pick<NormalIntake, 'readerOf'>;
  privacy: Pick<PrivacyIntake, 'readerOf'>;
  reviewLiveTexts(groupId: string, isOver: boolean): Promise<void>;
  /** Sends own texts again that nobody could read. Never fails. */
  repeatLostTexts(groupId: string): Promise<void>;
}

export type GroupHistory = ReturnType<typeof createGroupHistory>;

/**
 * Fetches the group messages that were sent while this device wasn't connected. A text that isn't
 * shown can still come later, in one of three ways:
 *
 *     its key is missing ................ its page is held, and read again with the key:
 *                                         `group-pages`
 *     the store has said, for example,
 *     that its sender isn't a member .... the store is asked again later, and the text is read
 *                                         again if the answer has changed: `doubt-review`
 *     it came live, but the store
 *     seems to have refused it .......... it is set aside, and returns if the store has it after
 *                                         all: `live-text-review`
 */
export function createGroupHistory(ports: GroupHistoryPorts) {
  const { account, chats, chatStore, groupStore, keys, normalGroups, privacyGroups } = ports;
  const { reviewLiveTexts } = ports;
  const pulls = new Map<string, OfflineSync>();
  /**
   * Groups for which `askStore` is finding out whether the senders of live messages are members.
   * `again`: it has to ask once more, for example about newer messages.
   */
  const asking = new Map<string, { again: boolean }>();
  /** Groups whose new name and avatar must still be fetched. */
  const changed = new Set<string>();
  /** When `refreshIfDue` last fetched the name and members of each group, by identity and group. */
  const refreshedAt = new Map<string, number>();
  /**
   * Groups whose store has lied about a sender or a key, so that messages were left out. Their next
   * pull begins before the first of these.
   */
  const lied = new Set<string>();
  const reviewDoubts = createDoubtReview({
    account,
    openReader,
    readAgain(groupId) {
      lied.add(groupId);
      return pullGroup(groupId);
    },
  });

  /** Creates the reader that decrypts a group's messages. Null while messaging doesn't run. */
  async function openReader(
    session: DeviceSession,
    groupId: string,
  ): Promise<{ reader: GroupReader; signPubHex?: string } | null> {
    const deps = account.deps();
    const identity = await getGk(session.did, groupId);
    if (!deps || !account.sameAccount(session)) return null;
    if (!identity) return { reader: ports.normal.readerOf(groupId, { session, deps }) };
    const reader = ports.privacy.readerOf({ session, groupId, identity });
    return { reader, signPubHex: bytesToHex(identity.sign.publicKey) };
  }

  async function pullOnce(groupId: string): Promise<boolean> {
    const session = account.session();
    if (!session || !(await account.waitForBlockList(session))) return false;
    await account.visibleFromReady();
    // Waits until the chats are loaded, because messages that arrive earlier would be lost.
    if (!(await chatStore.waitForLocalAccountData(session.did))) return false;
    const isActive = () => account.sameAccount(session) && !!groupStore.getMyGroup(groupId);
    const open = isActive() ? await openReader(session, groupId) : null;
    if (!open) return false;
    await readGroupPages(chats, {
      ...{ session, groupId, isActive, goesBack: lied.delete(groupId) },
      ...open,
    });
    void reviewDoubts(groupId);
    // The pull may have shown that this device has used a false key.
    void ports.repeatLostTexts(groupId);
    return account.sameAccount(session);
  }

  /**
   * Fetches a group's new messages. If a pull is already running, one more follows for all callers
   * together, because the newest messages may have reached the store too late for the running one.
   */
  async function pullGroup(groupId: string): Promise<boolean> {
    // Doesn't fetch messages of a group that the user has left, because that could bring its chat
    // back.
    if (!groupStore.getMyGroup(groupId)) return false;
    const pull =
      pulls.get(groupId) ?? createOfflineSync(async () => ((await pullOnce(groupId)) ? 0 : -1));
    pulls.set(groupId, pull);
    return (await pull.run(true)) >= 0;
  }

  async function syncGroup(session: DeviceSession, groupId: string): Promise<void> {
    const group = groupId.slice(0, 8);
    if (await getGk(session.did, groupId)) {
      await pullGroup(groupId);
      keys
        .keepPrivacyKeys(groupId)
        .catch(logFailure('[privacy] owner key recovery failed:', { group }));
      return;
    }
    keys
      .recoverMissingGroupKey(groupId)
      .catch(logFailure('[relay-service] 预先补群钥失败', { group }));
    await pullGroup(groupId);
    refreshIfDue(session, groupId).catch(logFailure('[relay-service] 群状态刷新失败', { group }));
  }

  async function refreshIfDue(session: DeviceSession, groupId: string): Promise<void> {
    const key = keyOf(session, groupId);
    const now = serverTimeNow();
    const last = refreshedAt.get(key) ?? 0;
    if (now - last < REFRESH_MS && !hasNews(groupId, last)) return;
    const { verdict } = await normalGroups.refreshGroupState(groupId, session.did);
    if (verdict !== 'unknown') refreshedAt.set(key, now);
  }

  function hasNews(groupId: string, since: number): boolean {
    const chat = chats.snapshot().find((conversation) => conversation.groupId === groupId);
    return chat?.messages.some(({ system, ts }) => system && ts > since) ?? false;
  }

  async function readMembers({ did }: DeviceSession, groupId: string): Promise<void> {
    const identity = await getGk(did, groupId);
    if (identity) await getPrivacyRoster(groupId, identity);
    else await normalGroups.refreshGroupState(groupId, did);
  }

  /**
   * Fetches a group's new messages and its list of members, because somebody may have joined or
   * left.
   */
  async function pullWithMembers(groupId: string): Promise<boolean> {
    const session = account.session();
    if (!session || !groupStore.getMyGroup(groupId)) return false;
    const log = logFailure('[relay-service] 群成员刷新失败', { group: groupId.slice(0, 8) });
    await readMembers(session, groupId).catch(log);
    return pullGroup(groupId);
  }

  return {
    pullGroup,
    pullWithMembers,

    /** Whether some fetched messages can't be read yet because their key is missing. */
    async waitsForKey(groupId: string): Promise<boolean> {
      const did = account.session()?.did;
      const identity = did && (await getGk(did, groupId));
      const signPubHex = identity ? bytesToHex(identity.sign.publicKey) : undefined;
      return !!did && hasHeldPages(did, groupId, signPubHex);
    },

    /**
     * Fetches what is in the store before a chat is deleted, so that no deleted message comes back.
     * Fails if the store couldn't be read.
     */
    async pullForDeletion(groupId: string): Promise<void> {
      const did = account.session()?.did;
      try {
        await pullGroup(groupId);
      } finally {
        const identity = did && (await getGk(did, groupId));
        const signPubHex = identity ? bytesToHex(identity.sign.publicKey) : undefined;
        if (did) await leaveHeldPages(did, groupId, signPubHex);
      }
    },

    /**
     * Reads the last messages of a group before it is removed from this device, which can't fetch
     * or read them afterwards. Never fails, because the removal must not depend on a store that
     * doesn't answer.
     */
    async readToEnd(groupId: string): Promise<void> {
      const log = logFailure('[relay-service] 拉群失败', { group: groupId.slice(0, 8) });
      for (const ms of LAST_TRIES_MS) {
        await pause(ms);
        if (!groupStore.getMyGroup(groupId)) return;
        const reading = pullGroup(groupId).then(async (isRead) => {
          if (isRead) await reviewLiveTexts(groupId, true);
          return isRead;
        });
        if (await reading.catch(log)) return;
      }
    },

    /**
     * Pulls all groups. Fails if one of them couldn't be read to the end, but only after the others
     * were read.
     */
    async pullGroups(): Promise<void> {
      const session = account.session();
      if (!session) return;
      privacyGroups
        .flushPrivacyLeaves(session.did)
        .catch(logFailure('[privacy] 退群通知补发失败:'));
      const failures: unknown[] = [];
      await runPool(groupStore.getMyGroupIds(), SYNC_CONCURRENCY, async (groupId) => {
        if (!account.sameAccount(session)) return;
        await syncGroup(session, groupId).catch((error) => {
          logFailure('[relay-service] 拉群失败', { group: groupId.slice(0, 8) })(error);
          failures.push(error);
        });
      });
      if (failures.length > 0 && account.sameAccount(session)) throw failures[0];
    },

    /**
     * Looks in the store for live messages that this device has left out, for example because it
     * doesn't know their sender as a member. The store keeps only messages of members. It may
     * receive a message later than this phone, so it is asked again after a pause. Failed requests
     * are repeated.
     */
    async askStore(groupId: string): Promise<void> {
      const session = account.session();
      const running = asking.get(groupId);
      if (running) running.again = true;
      if (!session || running) return;
      const run = { again: true };
      asking.set(groupId, run);
      let pauseMs = ASK_PAUSE_MS;
      for (let isFirst = true; run.again && account.sameAccount(session); isFirst = false) {
        run.again = isFirst;
        await pullWithMembers(groupId).then(
          () => {
            pauseMs = ASK_PAUSE_MS;
          },
          (error) => {
            logFailure('[relay-service] 拉群失败', { group: groupId.slice(0, 8) })(error);
            run.again = true;
            pauseMs = Math.min(2 * pauseMs, MAX_PAUSE_MS);
          },
        );
        await pause(pauseMs);
      }
      if (asking.get(groupId) === run) asking.delete(groupId);
    },

    /**
     * Fetches a group's new name or avatar after a system line has told of the change. The list of
     * chats shows them too.
     */
    async followNews(groupId: string): Promise<void> {
      const session = account.session();
      if (!session || changed.has(groupId)) return;
      changed.add(groupId);
      await pause(NEWS_MS.min + Math.random() * (NEWS_MS.max - NEWS_MS.min));
      if (!account.sameAccount(session) || !changed.delete(groupId)) return;
      if (!groupStore.getMyGroup(groupId)) return;
      // If the group was refreshed after its newest system line, its name and avatar are up to
      // date. This happens when an old system line is fetched only now.
      if (!hasNews(groupId, refreshedAt.get(keyOf(session, groupId)) ?? 0)) return;
      const log = logFailure('[relay-service] 群状态刷新失败', { group: groupId.slice(0, 8) });
      await normalGroups.refreshGroupLook(groupId).catch(log);
    },

    /** Decrypts a reaction that the store has returned, and adds it to its message. */
    async mergeGroupReaction(
      target: Exclude<SendTarget, { peerDid: string }>,
      reaction: StoredMessage,
    ): Promise<void> {
      const session = account.session();
      const groupId = 'groupId' in target ? target.groupId : target.privacyGroupId;
      const open = session && (await openReader(session, groupId));
      await open?.reader.process(wireToGroupMessage(reaction));
    },

    /** Ignores the results of pulls that still run, because messaging stops. */
    forgetPulls(): void {
      for (const pull of pulls.values()) pull.reset();
      pulls.clear();
      asking.clear();
      changed.clear();
      lied.clear();
    },
  };
}

const keyOf = ({ did }: DeviceSession, groupId: string): string => `${did}:${groupId}`;
