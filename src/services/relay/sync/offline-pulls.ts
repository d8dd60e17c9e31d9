import { bytesToHex } from '@noble/hashes/utils.js';
import { equals } from 'uint8arrays/equals';
import {
  beginSyncTiming,
  noteTimeline,
  reportSyncTiming,
  timed,
  timedSync,
} from '@/core/message-core';
import { serverTimeNow } from '@/core/server-time';
import { type Did, type DidHex, didHex } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { limitTime } from '@/lib/limit-time';
import type { DeviceSession } from '@/services/e2ee/device-record';
import { did16 } from '@/services/e2ee/device-signer';
import { isAnyCallMessageType } from '@/services/relay/call-signal';
import type { DecryptorDeps } from '@/services/relay/decryptor';
import { hasBufferedSelfSync } from '@/services/relay/inbound/inbound-gate';
import type { ReceiveSource } from '@/services/relay/inbound/inbound-journal';
import { mergeMessages } from '@/services/relay/inbound/merge-messages';
import type { JournalMessages } from '@/services/relay/inbound/receive-batch';
import {
  type PeerDeviceAddress,
  type RelayEnvelope,
  senderAddress,
} from '@/services/relay/inbound/relay-envelope';
import { hasWrapForDevice } from '@/services/relay/wire-bundle';
import { hexToBytes } from '@/services/store/bytes';
import { MSG_TYPE } from '@/services/wire/message-types';
import { createOfflineSync, type OfflineSync } from './offline-sync';
import { receiveOnce } from './receive-once';
import { runPool, SYNC_CONCURRENCY } from './run-pool';

/** For one peer in one go; the rest comes with the next sync. */
const MAX_PAGES = 100;

/** A call that can't wait for the messages before it is handed on within the session lock. */
const CALL_MS = 1000;

const QUIET: readonly number[] = [MSG_TYPE.DELIVERED, MSG_TYPE.READ, MSG_TYPE.GROUP_READ];

export interface OfflinePullsPorts {
  session(): DeviceSession | null;
  deps(): DecryptorDeps | null;
  /** Whether messaging still runs for this device. */
  sameAccount(session: DeviceSession): boolean;
  /** False when nobody knows who is blocked, or messaging runs for another device by now. */
  waitForBlockList(session: DeviceSession): Promise<boolean>;

  /** The peer of each conversation; empty for groups. */
  conversationDids(): readonly Did[];
  hasPrivacyHistory(): boolean;
  setSyncing(isSyncing: boolean): void;
  getSyncedOnce(): boolean;
  markSyncedOnce(): void;
  beginMergeBatch(): void;
  endMergeBatch(): void;

  listStrangers(): Promise<Did[]>;
  refreshGroupSubs(): void;
  pullGroups(): Promise<void>;
  completed(stats: { ms: number; merged: number; peers: number }): void;

  journalFor(session: DeviceSession): JournalMessages;
  replayDecrypted(peer: Did, ownDid: Uint8Array, session: DeviceSession): Promise<void>;
  openSettlement(session: DeviceSession): (merged: readonly RelayEnvelope[]) => Promise<void>;
  mergeGuarded(message: RelayEnvelope, ownDid: Uint8Array): Promise<boolean>;
  mergeDecrypted(message: RelayEnvelope, ownDid: Uint8Array, source: ReceiveSource): Promise<void>;

  /** Shows those that never opened as lost. */
  sweepTerminal(peer: Did): Promise<void>;
  /** Tries again to open what didn't. */
  retryPending(peer: Did, ownDid: Uint8Array): Promise<void>;
  /** A message of this device has opened. */
  recovered(device: PeerDeviceAddress): void;
  fireDelivered(messages: readonly RelayEnvelope[]): void;
}

export type OfflinePulls = ReturnType<typeof createOfflinePulls>;

/** Fetches from the stores what came while this device didn't listen. */
export function createOfflinePulls(ports: OfflinePullsPorts) {
  const gapPulls = new WeakMap<DecryptorDeps, OfflineSync>();
  let syncMerged = 0;

  /** Pulls everybody and all groups. Gives the number of messages, or -1 when it came to nothing. */
  async function run(isCurrent: () => boolean): Promise<number> {
    const session = ports.session();
    if (!session) {
      ports.setSyncing(false);
      return -1;
    }
    if (!(await ports.waitForBlockList(session)) || !isCurrent()) return -1;

    const isFirst = !ports.getSyncedOnce();
    if (isFirst) ports.setSyncing(true);
    const startedAt = serverTimeNow();
    const peers = knownPeers(session);
    syncMerged = 0;
    beginSyncTiming();
    try {
      await Promise.all([
        timed('phasePeers', () => pullPeers(peers, session, isCurrent)),
        pullAllGroups(session).catch(logFailure('[relay-service] 群同步失败:')),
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
      await pullPeer(peer, ownDid).catch(logFailure('[relay-service] 拉取失败 peer=', { peer }));
      noteTimeline('peerEnd');
    };
    const pullStrangers = async () => {
      const listed = await timed('strangers', ports.listStrangers).catch(
        logFailure('[relay-service] ListStrangers 失败:'),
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

  /** Takes in what is journalled of a peer's messages, then what the store has. */
  async function pullPeer(
    peer: Did,
    ownDid: Uint8Array,
    priority?: 'high',
    isStillNeeded: () => boolean = () => true,
  ): Promise<void> {
    const session = ports.session();
    if (!session || !(await ports.waitForBlockList(session))) return;
    const journalled = [
      () => ports.replayDecrypted(peer, ownDid, session),
      () => ports.sweepTerminal(peer),
      () => timed('retryPending', () => ports.retryPending(peer, ownDid)),
    ];
    for (const takeIn of journalled) {
      await takeIn();
      if (!ports.sameAccount(session)) return;
    }
    for (let pages = 0; pages < MAX_PAGES && isStillNeeded(); pages += 1) {
      if (!(await pullPage(peer, ownDid, session, priority))) return;
    }
  }

  /** Whether there is more to pull. */
  async function pullPage(
    peer: Did,
    ownDid: Uint8Array,
    session: DeviceSession,
    priority: 'high' | undefined,
  ): Promise<boolean> {
    const { messages, nextCursor, reachedEnd, aborted } = await receiveOnce({
      selfDid: session.did,
      peerDid: peer,
      deviceId: hexToBytes(session.deviceId),
      deps: ports.deps(),
      priority,
      journal: ports.journalFor(session),
      onCallSignal: (signal) => mergeCall(signal, ownDid, session),
    });
    if (!ports.sameAccount(session)) return false;
    syncMerged += messages.length + (aborted ? 1 : 0);
    noteRecovered(peer, messages, ownDid, session.deviceId);

    const isMerged = await timed('merge', () => mergeMessages(ports, messages, ownDid, session));
    if (!isMerged || !ports.sameAccount(session)) return false;
    timedSync('delivered', () => ports.fireDelivered(messages));
    return !reachedEnd && nextCursor !== undefined;
  }

  /**
   * Runs within the session lock, and taking a call may in turn wait for that lock. So this gives up
   * soon: the call then comes once more with the others, and its second copy is known for one.
   */
  async function mergeCall(
    signal: RelayEnvelope,
    ownDid: Uint8Array,
    session: DeviceSession,
  ): Promise<void> {
    if (!ports.sameAccount(session)) throw new Error('account changed');
    const merged = ports.mergeDecrypted(signal, ownDid, 'store');
    await limitTime(merged, CALL_MS, () => new Error('call signal is still being handled'));
  }

  function noteRecovered(
    peer: Did,
    messages: readonly RelayEnvelope[],
    ownDid: Uint8Array,
    ownDeviceHex: string,
  ): void {
    console.log('[pull-diag] peer=', bodyOf(peer).slice(0, 8), '拉到', messages.length, '条');
    for (const message of messages) {
      const { messageType, sender, deviceId, bundle, plaintext } = message;
      if (QUIET.includes(messageType) || isAnyCallMessageType(messageType)) continue;
      const isOwn = equals(sender, ownDid);
      if (plaintext && !isOwn) ports.recovered(senderAddress(message));
      console.log(
        ...['[pull-diag]  ', isOwn ? '★自己发的(自同步)' : '对端发的'],
        ...['sndDev=', bytesToHex(deviceId).slice(0, 8)],
        ...['hasMyWrap=', hasWrapForDevice(bundle, ownDeviceHex), 'decrypted=', Boolean(plaintext)],
      );
    }
  }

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
    /** How many messages have come since the last full sync began. */
    get syncMerged(): number {
      return syncMerged;
    },
  };
}

const bodyOf = (did: Did): DidHex => didHex(did).toLowerCase();
