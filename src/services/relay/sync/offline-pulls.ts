import { beginSyncTiming, noteTimeline, reportSyncTiming, timed } from '@/core/message-core';
import { serverTimeNow } from '@/core/server-time';
import { bodyOf, type Did, type DidHex } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import type { DeviceSession } from '@/services/e2ee/device-record';
import { did16 } from '@/services/e2ee/device-signer';
import type { DecryptorDeps } from '@/services/relay/decryptor';
import { hasBufferedSelfSync } from '@/services/relay/inbound/gate/inbound-gate';
import { createOfflineSync, type OfflineSync } from './offline-sync';
import { type PeerPullPorts, pullPeerPages } from './peer-pull';
import { runPool, SYNC_CONCURRENCY } from './run-pool';

export interface OfflinePullsPorts extends Omit<PeerPullPorts, 'noteMerged'> {
  waitForLocalAccountData(did: Did): Promise<unknown>;
  /** The peer of each conversation; empty for groups. */
  conversationDids(): readonly Did[];
  hasPrivacyHistory(): boolean;
  setSyncing(isSyncing: boolean): void;
  getSyncedOnce(): boolean;
  markSyncedOnce(): void;

  listStrangers(): Promise<Did[]>;
  refreshGroupSubs(): void;
  pullGroups(): Promise<void>;
  completed(stats: { ms: number; merged: number; peers: number }): void;
}

export type OfflinePulls = ReturnType<typeof createOfflinePulls>;

/** Fetches from the stores what came while this device didn't listen. */
export function createOfflinePulls(ports: OfflinePullsPorts) {
  const gapPulls = new WeakMap<DecryptorDeps, OfflineSync>();
  let syncMerged = 0;
  let isComplete = true;
  const peerPorts: PeerPullPorts = {
    ...ports,
    noteMerged(count) {
      syncMerged += count;
    },
  };

  const noteMissed = (text: string, details?: object) => (error: unknown) => {
    isComplete = false;
    logFailure(text, details)(error);
  };

  /** Pulls everybody and all groups. Gives the number of messages, or -1 when it came to nothing. */
  async function run(isCurrent: () => boolean): Promise<number> {
    const session = ports.session();
    if (!session) {
      ports.setSyncing(false);
      return -1;
    }
    if (!(await ports.waitForBlockList(session)) || !isCurrent()) return -1;
    // The store names only strangers: a contact whose chat is still being loaded would be left out.
    await ports
      .waitForLocalAccountData(session.did)
      .catch(logFailure('[relay-service] 本机存档未载入,照常同步:'));
    if (!isCurrent()) return -1;

    const isFirst = !ports.getSyncedOnce();
    if (isFirst) ports.setSyncing(true);
    const startedAt = serverTimeNow();
    const peers = knownPeers(session);
    syncMerged = 0;
    isComplete = true;
    beginSyncTiming();
    try {
      await Promise.all([
        timed('phasePeers', () => pullPeers(peers, session, isCurrent)),
        pullAllGroups(session).catch(noteMissed('[relay-service] 群同步失败:')),
      ]);
    } finally {
      if (isCurrent()) {
        if (isFirst) ports.setSyncing(false);
        ports.markSyncedOnce();
        reportSyncTiming({ peers: peers.size });
        const ms = serverTimeNow() - startedAt;
        ports.completed({ ms, merged: syncMerged, peers: peers.size });
      }
    }
    return syncMerged;
  }

  /** What this identity does in private groups it writes to itself, so that its other devices know. */
  function knownPeers({ did }: DeviceSession): Set<DidHex> {
    const bodies = ports.conversationDids().map(bodyOf);
    const peers = new Set(bodies.filter((body) => body && body !== bodyOf(did)));
    if (ports.hasPrivacyHistory()) peers.add(bodyOf(did));
    return peers;
  }

  async function pullAllGroups(session: DeviceSession): Promise<void> {
    ports.refreshGroupSubs();
    if (ports.sameAccount(session)) await timed('phaseGroups', ports.pullGroups);
  }

  /** Strangers come as soon as the store has named them. They are added to the peers. */
  async function pullPeers(
    peers: Set<DidHex>,
    session: DeviceSession,
    isCurrent: () => boolean,
  ): Promise<void> {
    const ownDid = did16(session.did);
    const pullOne = async (body: DidHex) => {
      if (!ports.sameAccount(session)) return;
      const peer = `did:zq:${body}`;
      noteTimeline('peerStart');
      await pullPeer(peer, ownDid).catch(noteMissed('[relay-service] 拉取失败 peer=', { peer }));
      noteTimeline('peerEnd');
    };
    const pullStrangers = async () => {
      const listed = await timed('strangers', ports.listStrangers).catch(
        noteMissed('[relay-service] ListStrangers 失败:'),
      );
      if (!ports.sameAccount(session)) return;
      const isNew = (body: DidHex) => body !== bodyOf(session.did) && !peers.has(body);
      const strangers = [...new Set(listed?.map(bodyOf))].filter(isNew);
      for (const body of strangers) peers.add(body);
      if (strangers.length > 0) {
        console.log('[relay-service] 离线同步:陌生人新面孔', strangers.length, '个,补拉');
      }
      await runPool(strangers, SYNC_CONCURRENCY, pullOne);
    };

    const known = [...peers];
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
  ): Promise<void> => pullPeerPages(peerPorts, peer, ownDid, priority, isStillNeeded);

  /**
   * What another of the own devices wrote to one peer may wait for what it wrote to this identity
   * itself, which only the own session holds.
   */
  async function pullSelfSyncGap(
    session: DeviceSession,
    ownDid: Uint8Array,
    deps = ports.deps(),
  ): Promise<void> {
    if (!deps) return;
    const isNeeded = () =>
      !deps.receiveBatches.closed && ports.sameAccount(session) && hasBufferedSelfSync(ownDid);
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
    pullPeer,
    pullSelfSyncGap,
    /** Whether the last full sync could ask everybody. */
    get isComplete(): boolean {
      return isComplete;
    },

    /** How many messages have come since the last full sync began. */
    get syncMerged(): number {
      return syncMerged;
    },
  };
}
