import { callTag, pushLog } from '@/diagnostics/push-diag-log';
import { bodyOf, type Did, didHex } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import type { DeviceSession } from '@/services/e2ee/device-record';
import type { DecryptorDeps } from '@/services/relay/decryptor';
import { resetInboundGate } from '@/services/relay/inbound/gate/inbound-gate';
import type { InboundRecovery } from '@/services/relay/inbound/inbound-recovery';
import type { RealtimeIngress } from '@/services/relay/inbound/realtime-ingress';
import { resetReceiptDiagnostics } from '@/services/relay/receipt-diagnostics';
import type { RelayTransport } from '@/services/relay/relay-transport';
import { createOfflineSync } from '@/services/relay/sync/offline-sync';
import { prewarmRelaySeed } from '@/services/store/relay-directory';
import { createBlockListGate } from './block-list-gate';
import { noteNetStep } from './net-phase';
import {
  createRelayConnection,
  type RelayConnection,
  type RelayConnectionPorts,
} from './relay-connection';
import { createSyncRetry } from './sync-retry';
import { createTargetedPulls, type TargetedPullPorts } from './targeted-pulls';

const CONNECT_MS = 15_000;

export interface MessageLifecyclePorts
  extends TargetedPullPorts,
    Pick<RelayConnectionPorts, 'onIncoming'> {
  loadDeviceSession(): Promise<DeviceSession | null>;
  /** Whose chats are loaded. Null for nobody's. */
  ownerDid(): Did | null;
  defaultDecryptorDeps(): Promise<DecryptorDeps | null>;

  activateCallAccount(did: Did): Promise<unknown>;
  deactivateCallAccount(): void;
  resetSignaling(): void;
  /** Empty texts while nobody is signed in. */
  bindMeetingAnswers(did: Did, deviceHex: string): void;
  restoreMeetingAnswers(): Promise<unknown>;
  bindMeetingAnswerSender(): void;
  bindCallRefLinkAccount(did: Did | null): void;

  /** Lets the chat store send. */
  bindSenders(): void;
  unbindSenders(): void;

  prewarmRelays(): void;
  retryPendingPublish(session: DeviceSession): Promise<unknown>;
  requestDeviceCheck(reason: 'relay-start'): Promise<unknown>;
  replaceOpksOnce(session: DeviceSession): Promise<unknown>;
  topUpOpksIfNeeded(session: DeviceSession): Promise<unknown>;

  loadGroupVisibleFrom(did: Did): Promise<unknown>;
  subscribeMyGroups(listener: () => void): () => void;
  refreshGroupSubs(): void;
  recoverRestoredGroupKeys(groupIds: readonly string[]): void;
  reconcilePrivacyMembership(): Promise<unknown>;
  releaseGroupSubscriptions(): void;
  clearGroupState(): void;

  runOfflineSync(isCurrent: () => boolean): Promise<number>;
  /** Whether the last one could ask everybody. */
  isSyncComplete(): boolean;
  clearOwedReceipts(): void;
  ingress(): Pick<RealtimeIngress, 'pushedCallInFlight' | 'deliveredWm'>;
  recovery(): Pick<InboundRecovery, 'rehandshakeAt' | 'escapeRounds' | 'rtFrontierFails'>;
}

/** Messaging for one device of an identity. */
interface Run {
  session: DeviceSession;
  deps: DecryptorDeps;
  connection: RelayConnection;
  /** Since when this device may read each group. */
  visibleFromReady: Promise<unknown>;
  life: AbortController;
}

export type MessageLifecycle = ReturnType<typeof createMessageLifecycle>;

/**
 * Runs messaging for whoever is signed in. Stored messages come as soon as it has started; the relay
 * follows when it can be reached.
 */
export function createMessageLifecycle(ports: MessageLifecyclePorts) {
  let running: Run | undefined;
  let transport: RelayTransport | null = null;
  let isStopping = false;
  let realtimeNeeded: (() => boolean) | undefined;
  let lastOperation: Promise<unknown> = Promise.resolve();

  const session = () => running?.session ?? null;
  const gate = createBlockListGate({ sameAccount });
  const syncRetry = createSyncRetry(() => syncOffline());
  const offlineSync = createOfflineSync(async (isCurrent) => {
    const merged = await ports.runOfflineSync(isCurrent);
    if (isCurrent()) syncRetry.noteSync(ports.isSyncComplete());
    return merged;
  });
  const targeted = createTargetedPulls(ports, {
    session,
    sameAccount,
    isStopping: () => isStopping,
    offlineSync,
  });

  function sameAccount(other: DeviceSession | null): boolean {
    const own = session();
    if (!own || !other) return !own && !other;
    // Whoever signs in has the chats at once, while messaging may still run for the one before.
    const owner = ports.ownerDid();
    const hasChats = !owner || bodyOf(owner) === bodyOf(own.did);
    return hasChats && own.did === other.did && own.deviceId === other.deviceId;
  }

  /** Changes of who is signed in never overlap. */
  function inTurn<T>(operation: () => Promise<T>): Promise<T> {
    const result = lastOperation.then(operation);
    lastOperation = result.catch(() => {});
    return result;
  }

  async function syncOffline({ afterCurrent = false } = {}): Promise<number> {
    return isStopping ? -1 : offlineSync.run(afterCurrent);
  }

  function pullAfterIdle(why: string): void {
    if (!running) return;
    const ctx = { why, queued: offlineSync.busy };
    pushLog('call', 'info', 'catch-up pull', { ctx });
    syncOffline({ afterCurrent: true }).catch(
      logFailure('[relay-service] catch-up pull failed', { why }),
    );
  }

  async function start(next: RelayTransport): Promise<void> {
    const own = await ports.loadDeviceSession();
    const deps = own && (await ports.defaultDecryptorDeps());
    if (!own || !deps) {
      ports.deactivateCallAccount();
      console.warn('[relay-service] 无设备会话(未登记),不启动');
      return;
    }
    await ports.activateCallAccount(`did:zq:${didHex(own.did)}`);
    ports.resetSignaling();
    ports.bindMeetingAnswers(own.did, own.deviceId);
    await ports.restoreMeetingAnswers();
    ports.bindMeetingAnswerSender();
    const { rehandshakeAt, escapeRounds, rtFrontierFails } = ports.recovery();
    for (const notes of [rehandshakeAt, escapeRounds, rtFrontierFails]) notes.clear();

    const life = new AbortController();
    transport = next;
    running = {
      session: own,
      deps,
      connection: createRelayConnection(
        { transport: next, session: own, signal: life.signal },
        {
          onIncoming: ports.onIncoming,
          onConnected,
          realtimeNeeded: () => realtimeNeeded,
          syncOffline,
          pullAfterIdle,
        },
      ),
      visibleFromReady: ports.loadGroupVisibleFrom(own.did),
      life,
    };
    ports.bindSenders();
    life.signal.addEventListener('abort', ports.subscribeMyGroups(ports.refreshGroupSubs));
    console.log('[relay-service] started(store 通道就绪); 先离线补拉,随后连 Waku self=', own.did);
    pushLog('call', 'info', 'relay started', { ctx: { self: callTag(own.did) } });
    beginWork(running);
  }

  /** Nobody waits for any of it. */
  function beginWork({ session: own, connection }: Run): void {
    const inBackground = (work: Promise<unknown>) =>
      void work.catch(logFailure('[relay-service] 启动后的后台工作失败:'));
    prewarmRelaySeed();
    ports.prewarmRelays();
    inBackground(connection.connect());
    inBackground(syncOffline());
    inBackground(
      ports
        .retryPendingPublish(own)
        .catch(() => {})
        .then(() => ports.requestDeviceCheck('relay-start')),
    );
    inBackground(ports.replaceOpksOnce(own));
    inBackground(ports.topUpOpksIfNeeded(own));
    inBackground(ports.reconcilePrivacyMembership());
  }

  function onConnected(): void {
    ports.refreshGroupSubs();
    ports.recoverRestoredGroupKeys(ports.getMyGroupIds());
    syncOffline().catch(logFailure('[relay-service] 连上后补拉失败:'));
  }

  async function teardown(disconnect: boolean): Promise<void> {
    pushLog('call', 'info', 'relay teardown', { ctx: { disconnect } });
    isStopping = true;
    const lastBatch = running?.deps.receiveBatches.close();
    syncRetry.reset();
    offlineSync.reset();
    targeted.reset();
    resetReceiptDiagnostics();
    ports.unbindSenders();
    running?.life.abort();
    ports.releaseGroupSubscriptions();
    if (disconnect) {
      await transport?.disconnect().catch(logFailure('[relay-service] 断开中继失败(忽略):'));
      transport = null;
    }
    await lastBatch;
    // What waits in it is for this identity, and the store still has it.
    resetInboundGate();
    running?.deps.dispose();
    running = undefined;

    const { pushedCallInFlight, deliveredWm } = ports.ingress();
    const { escapeRounds, rtFrontierFails } = ports.recovery();
    for (const notes of [pushedCallInFlight, deliveredWm, escapeRounds, rtFrontierFails]) {
      notes.clear();
    }
    ports.clearGroupState();
    ports.clearOwedReceipts();
    isStopping = false;
  }

  return {
    ...targeted,
    setBlockListGate: gate.setBlockListGate,
    waitForBlockList: gate.waitForBlockList,
    session,
    sameAccount,
    syncOffline,
    pullAfterIdle,
    deps: (): DecryptorDeps | null => running?.deps ?? null,
    transport: (): RelayTransport | null => transport,
    isConnected: (): boolean => running?.connection.isConnected ?? false,
    visibleFromReady: async (): Promise<void> => void (await running?.visibleFromReady),

    /** Follows the device session that is stored. A new device id alone changes nothing. */
    onAccountChanged: (next: RelayTransport): Promise<void> =>
      inTurn(async () => {
        const own = await ports.loadDeviceSession();
        ports.bindCallRefLinkAccount(own?.did ?? null);
        ports.bindMeetingAnswers(own?.did ?? '', own?.deviceId ?? '');
        if (!own || running?.session.did !== own.did) {
          await teardown(false);
          await start(next);
        } else if (running.connection.isConnected) noteNetStep('waku', 'ok');
      }),

    /** For an app that has slept, whose connections are dead without knowing it. */
    reconnect: (next: RelayTransport): Promise<void> =>
      inTurn(async () => {
        if (!(await ports.loadDeviceSession())) return;
        console.log('[relay-service] 回前台重连:停旧节点 → 起新节点');
        pushLog('call', 'info', 'relay reconnect (foreground)');
        await teardown(true);
        await start(next);
      }),

    stop: (): Promise<void> =>
      inTurn(async () => {
        await teardown(true);
        gate.openGate();
        ports.deactivateCallAccount();
      }),

    /** Resolves when nothing of the above is under way. */
    async whenSettled(): Promise<void> {
      for (let seen: unknown; seen !== lastOperation; await seen) seen = lastOperation;
    },

    /** Whether the relay is connected in time. */
    ensureWakuConnected: async (timeoutMs = CONNECT_MS): Promise<boolean> =>
      (await running?.connection.ensureConnected(timeoutMs)) ?? false,

    setRealtimeNeeded(isNeeded: () => boolean): void {
      realtimeNeeded = isNeeded;
      transport?.setRealtimeNeeded?.(isNeeded);
    },

    async refreshRealtime(reason: string): Promise<void> {
      if (running?.connection.isConnected) await transport?.refreshSubscriptions?.(reason);
    },

    async refreshRealtimeIfLost(reason: string): Promise<void> {
      if (running?.connection.isConnected) await transport?.refreshIfLost?.(reason);
    },
  };
}
