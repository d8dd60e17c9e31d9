import type { MessageApi } from '@/core/message-api';
import { beginSyncTiming, noteTimeline, reportSyncTiming, timed } from '@/core/message-core';
import { serverTimeNow } from '@/core/server-clock';
import { bodyOf, canonicalDid, type Did, type DidHex } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { nowMonotonic } from '@/lib/monotonic-clock';
import type { DeviceSession } from '@/services/e2ee/device-record';
import { did16 } from '@/services/e2ee/device-signer';
import type { DecryptorDeps } from '@/services/relay/decryptor';
import type { GroupFlows } from '@/services/relay/groups/group-flows';
import { hasBufferedSelfSync } from '@/services/relay/inbound/gate/inbound-gate';
import { forgetSilentHosts } from '@/services/store/background-lane';
import type * as ChatStore from '@/state/chats';
import type * as ContactStore from '@/state/contacts';
import { createOfflineSync, type OfflineSync } from './offline-sync';
import { type PeerPullPorts, pullPeerPages } from './peer-pull';
import { runPool, SYNC_CONCURRENCY } from './run-pool';

/** The value of `askedBefore` to fetch all peers' messages, no matter when that was last done. */
export const ASK_ALL = Number.POSITIVE_INFINITY;
/**
 * The value of `askedBefore` to fetch messages only of new peers, and of those whom the last sync
 * has missed.
 */
export const ASK_MISSED = 0;

/**
 * If fetching a peer's messages fails after more than this time, the next sync fetches them last,
 * because the store that keeps them may hang.
 */
const LONG_MS = 10_000;

export interface OfflinePullsPorts extends Omit<PeerPullPorts, 'noteMerged'> {
  chats: Pick<
    MessageApi,
    | 'conversationDids'
    | 'setSyncing'
    | 'hasSynced'
    | 'markSyncedOnce'
    | 'beginMergeBatch'
    | 'endMergeBatch'
    | 'reviewSentTexts'
  >;
  chatStore: Pick<typeof ChatStore, 'waitForLocalAccountData'>;
  contactStore: Pick<typeof ContactStore, 'contactsReady' | 'contactsLoadedFor' | 'getContacts'>;
  groups: Pick<GroupFlows, 'refreshGroupSubs' | 'pullGroups'>;

  listStrangers(): Promise<Did[]>;
  completed(stats: { ms: number; merged: number; peers: number }): void;
}

export type OfflinePulls = ReturnType<typeof createOfflinePulls>;

/** Fetches the messages that the stores received while this device wasn't connected. */
export function createOfflinePulls(ports: OfflinePullsPorts) {
  const { account, chats, chatStore, contactStore, groups } = ports;
  const gapPulls = new WeakMap<DecryptorDeps, OfflineSync>();
  let syncMerged = 0;
  let isComplete = true;
  /**
   * People whom `pullNewContacts` leaves out, because the last full sync or `pullNewContacts`
   * itself already fetches their messages.
   */
  let asked: Set<DidHex> | undefined;
  /** People who were blocked when `asked` was last compared with the contacts. */
  let blocked: readonly DidHex[] = [];
  /**
   * When each peer's messages were last fetched completely. Peers for whom that has failed are
   * missing.
   */
  const askedAt = new Map<DidHex, number>();
  /**
   * Peers whose last pull failed. The next sync asks them later, and those whose pull took long (2)
   * last of all: their store may hang, and the other peers would have to wait.
   */
  const laterTurns = new Map<DidHex, 1 | 2>();
  const peerPorts: PeerPullPorts = {
    account,
    chats,
    dispatcher: ports.dispatcher,
    ingress: ports.ingress,
    journal: ports.journal,
    owed: ports.owed,
    recovery: ports.recovery,
    noteMerged(count) {
      syncMerged += count;
    },
  };

  const noteMissed = (text: string, details?: object) => (error: unknown) => {
    isComplete = false;
    logFailure(text, details)(error);
  };

  async function chatsRead({ did }: DeviceSession): Promise<void> {
    await chatStore
      .waitForLocalAccountData(did)
      .catch(logFailure('[relay-service] 本机存档未载入,照常同步:'));
  }

  /**
   * Pulls the messages of all groups and peers from their stores. Leaves out peers whose messages
   * were last fetched after `askedBefore`. Returns the number of new 1:1 messages, or -1 if some
   * may still be missing, because the sync couldn't run or a store didn't answer.
   */
  async function run(isCurrent: () => boolean, askedBefore = ASK_ALL): Promise<number> {
    // Peers whose messages were last fetched before `askedBefore` are due again. This is noted
    // first, because the sync may end early, and the peers that it hasn't reached must count as
    // missed.
    for (const [body, at] of askedAt) if (at < askedBefore) askedAt.delete(body);
    const session = account.session();
    if (!session) {
      chats.setSyncing(false);
      return -1;
    }
    if (!(await account.waitForBlockList(session)) || !isCurrent()) return -1;
    // Waits until the chats and contacts are loaded, because they tell whose messages to fetch. The
    // store lists strangers who have written, but not contacts.
    await chatsRead(session);
    await contactStore.contactsReady();
    if (!isCurrent()) return -1;

    const isFirst = !chats.hasSynced();
    if (isFirst) chats.setSyncing(true);
    const startedAt = serverTimeNow();
    const peers = knownPeers(session);
    asked = peers;
    blocked = contactsOf(session, 'blocked');
    syncMerged = 0;
    isComplete = true;
    forgetSilentHosts();
    beginSyncTiming();
    try {
      await Promise.all([
        timed('phasePeers', () => pullPeers(peers, session, isCurrent)),
        pullAllGroups(session).catch(noteMissed('[relay-service] 群同步失败:')),
      ]);
    } finally {
      if (isCurrent()) {
        if (isFirst) chats.setSyncing(false);
        chats.markSyncedOnce();
        chats.reviewSentTexts();
        reportSyncTiming({ peers: peers.size });
        const ms = serverTimeNow() - startedAt;
        ports.completed({ ms, merged: syncMerged, peers: peers.size });
      }
    }
    return isComplete ? syncMerged : -1;
  }

  /**
   * Returns the people whose messages have to be fetched. The user's own DID comes first: their
   * other devices send messages to it about new contacts, blocked people and groups.
   */
  function knownPeers(session: DeviceSession): Set<DidHex> {
    const bodies = [session.did, ...chats.conversationDids()].map(bodyOf);
    return new Set([...bodies, ...contactsOf(session)].filter(Boolean));
  }

  /**
   * Messages of contacts are fetched even without a chat on this device, because the user may have
   * written with them on another one.
   */
  function contactsOf({ did }: DeviceSession, which: 'blocked' | 'others' = 'others'): DidHex[] {
    if (!contactStore.contactsLoadedFor(did)) return [];
    const isSought = (state: string) => (state === 'blocked') === (which === 'blocked');
    const contacts = contactStore.getContacts().filter(({ state }) => isSought(state));
    return contacts.map((contact) => bodyOf(contact.did));
  }

  /**
   * Fetches the messages with contacts who were added since the last sync began. Also adds to the
   * chats what the journal has kept of people whose block has ended. Called whenever the list of
   * contacts changes.
   */
  async function pullNewContacts(): Promise<void> {
    const session = account.session();
    if (!session || !asked || !contactStore.contactsLoadedFor(session.did)) return;
    const known = asked;
    const added = contactsOf(session).filter((body) => !known.has(body));
    for (const body of added) known.add(body);
    const stillBlocked = contactsOf(session, 'blocked');
    const freed = blocked.filter((body) => !stillBlocked.includes(body));
    blocked = stillBlocked;
    await runPool([...new Set([...added, ...freed])], SYNC_CONCURRENCY, async (body) => {
      const peer = canonicalDid(body);
      if (!added.includes(body) && !(await ports.owed.keepsAny(peer))) return;
      const log = logFailure('[relay-service] 拉取失败 peer=', { peer });
      await pullPeer(peer, did16(session.did)).catch(log);
    });
  }

  async function pullAllGroups(session: DeviceSession): Promise<void> {
    groups.refreshGroupSubs();
    if (account.sameAccount(session)) await timed('phaseGroups', groups.pullGroups);
  }

  /**
   * Pulls the messages of the given peers, and of strangers who have written to the user. Adds the
   * strangers to `peers` as soon as the store has listed them.
   */
  async function pullPeers(
    peers: Set<DidHex>,
    session: DeviceSession,
    isCurrent: () => boolean,
  ): Promise<void> {
    const ownDid = did16(session.did);
    const isDue = (body: DidHex) => !askedAt.has(body);
    const pullOne = async (body: DidHex) => {
      // Stops if this sync was replaced by another one, for example after a return to the app. That
      // one pulls the messages of all peers again.
      if (!isCurrent() || !account.sameAccount(session)) return;
      const peer = canonicalDid(body);
      const startedAt = nowMonotonic();
      noteTimeline('peerStart');
      try {
        const isAll = await pullPeerPages(peerPorts, peer, ownDid, undefined, () => true);
        if (isAll && isCurrent()) askedAt.set(body, startedAt);
        laterTurns.delete(body);
      } catch (error) {
        laterTurns.set(body, nowMonotonic() - startedAt > LONG_MS ? 2 : 1);
        noteMissed('[relay-service] 拉取失败 peer=', { peer })(error);
      }
      noteTimeline('peerEnd');
    };
    const pullStrangers = async () => {
      const listed = await timed('strangers', ports.listStrangers).catch(
        noteMissed('[relay-service] ListStrangers 失败:'),
      );
      if (!account.sameAccount(session)) return;
      const strangers = [...new Set(listed?.map(bodyOf))].filter((body) => !peers.has(body));
      for (const body of strangers) peers.add(body);
      if (strangers.length > 0) {
        console.log('[relay-service] 离线同步:陌生人新面孔', strangers.length, '个,补拉');
      }
      await runPool(strangers.filter(isDue), SYNC_CONCURRENCY, pullOne);
    };

    const turnOf = (body: DidHex) => laterTurns.get(body) ?? 0;
    const known = [...peers].filter(isDue).sort((a, b) => turnOf(a) - turnOf(b));
    console.log(
      ...['[relay-service] 离线同步:已知会话', known.length],
      ...['个先拉,陌生人查询并行;并发', SYNC_CONCURRENCY],
    );
    await Promise.all([pullStrangers(), runPool(known, SYNC_CONCURRENCY, pullOne)]);
    if (isCurrent()) await pullSelfSyncGap(session, ownDid);
  }

  const pullPeer = (
    peer: Did,
    ownDid: Uint8Array,
    priority?: 'high',
    isStillNeeded = () => true,
  ): Promise<boolean> => pullPeerPages(peerPorts, peer, ownDid, priority, isStillNeeded);

  /**
   * Fetches a missing message that the user has sent from another device, if later ones from that
   * device have to wait for it.
   */
  async function pullSelfSyncGap(
    session: DeviceSession,
    ownDid: Uint8Array,
    deps = account.deps(),
  ): Promise<void> {
    if (!deps) return;
    const isNeeded = () =>
      !deps.receiveBatches.closed && account.sameAccount(session) && hasBufferedSelfSync(ownDid);
    if (!isNeeded()) return;

    const pulls =
      gapPulls.get(deps) ??
      createOfflineSync(async () => {
        if (isNeeded()) await pullPeer(session.did, ownDid, undefined, isNeeded);
        return 0;
      });
    gapPulls.set(deps, pulls);
    await pulls.run(true).catch(logFailure('[relay-service] self-sync gap pull failed:'));
  }

  return {
    run,
    /** Waits until the chats are loaded. Before that, messages can't find their conversation. */
    chatsRead,
    pullPeer,
    pullNewContacts,
    pullSelfSyncGap,
    /** Whether the last sync had no failure. */
    get isComplete(): boolean {
      return isComplete;
    },

    /** How many 1:1 messages were fetched from the stores since the last sync began. */
    get syncMerged(): number {
      return syncMerged;
    },
  };
}
