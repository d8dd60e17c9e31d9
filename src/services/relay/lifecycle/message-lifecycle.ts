import type { MessageApi } from '@/core/message-api';
import { serverTimeNow } from '@/core/server-clock';
import { callTag, pushLog } from '@/diagnostics/push-diag-log';
import { bodyOf, type Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { nowMonotonic } from '@/lib/monotonic-clock';
import type { DeviceSession } from '@/services/e2ee/device-record';
import type * as Devices from '@/services/e2ee/device-session';
import type { DecryptorDeps } from '@/services/relay/decryptor';
import type { GroupFlows } from '@/services/relay/groups/group-flows';
import { resetInboundGate } from '@/services/relay/inbound/gate/inbound-gate';
import type { InboundRecovery } from '@/services/relay/inbound/inbound-recovery';
import type { RealtimeIngress } from '@/services/relay/inbound/realtime-ingress';
import type { ChatStoreSenders } from '@/services/relay/outbound/chat-store-senders';
import type { RelaySending } from '@/services/relay/outbound/relay-sending';
import { resetReceiptDiagnostics } from '@/services/relay/receipt-diagnostics';
import type { RelayTransport } from '@/services/relay/relay-transport';
import { STORED_WITHIN_MS } from '@/services/relay/sync/missing-messages';
import { ASK_ALL, ASK_MISSED, type OfflinePulls } from '@/services/relay/sync/offline-pulls';
import { createOfflineSync } from '@/services/relay/sync/offline-sync';
import { prewarmRelaySeed } from '@/services/store/relay-directory';
import type * as ContactStore from '@/state/contacts';
import type * as GroupStore from '@/state/groups';
import { createBlockListGate } from './block-list-gate';
import type { CallAccount } from './call-account';
import { noteNetStep } from './net-phase';
import { createRelayConnection, type RelayConnection } from './relay-connection';
import { createSyncRetry } from './sync-retry';
import { createTargetedPulls, type TargetedPullPorts } from './targeted-pulls';

const CONNECT_MS = 15_000;

export interface MessageLifecyclePorts extends TargetedPullPorts {
  devices: Pick<
    typeof Devices,
    'loadDeviceSession' | 'retryPendingPublish' | 'replaceOpksOnce' | 'topUpOpksIfNeeded'
  >;
  chats: Pick<MessageApi, 'ownerDid' | 'flushOutbox'>;
  calls: CallAccount;
  contactStore: Pick<typeof ContactStore, 'subscribe'>;
  groups: Pick<
    GroupFlows,
    | 'pullGroup'
    | 'waitsForKey'
    | 'refreshGroupSubs'
    | 'recoverRestoredGroupKeys'
    | 'reconcilePrivacyMembership'
    | 'releaseGroupSubscriptions'
    | 'clearGroupState'
    | 'forgetEpochLooks'
  >;
  groupStore: Pick<typeof GroupStore, 'getMyGroupIds' | 'subscribeMyGroups'>;
  ingress: Pick<RealtimeIngress, 'onIncoming' | 'pushedCallInFlight' | 'deliveredWm'>;
  pulls: TargetedPullPorts['pulls'] & Pick<OfflinePulls, 'run' | 'isComplete' | 'pullNewContacts'>;
  recovery: Pick<InboundRecovery, 'rehandshakeAt' | 'escapeRounds' | 'rtFrontierFails'>;
  sending: Pick<RelaySending, 'retryOwedReceipts'>;
  /** Lets the chat store send messages while messaging runs. */
  senders: ChatStoreSenders;
  defaultDecryptorDeps(): Promise<DecryptorDeps | null>;
  loadGroupVisibleFrom(did: Did): Promise<unknown>;
  prewarmRelays(): void;
  requestDeviceCheck(reason: 'relay-start'): Promise<unknown>;
}

/** The state of messaging for one device of an identity. */
interface Run {
  startedAt: number;
  session: DeviceSession;
  deps: DecryptorDeps;
  connection: RelayConnection;
  /** Resolves when it is known from which time on this device may show each group's messages. */
  visibleFromReady: Promise<unknown>;
  life: AbortController;
}

export type MessageLifecycle = ReturnType<typeof createMessageLifecycle>;

/**
 * Runs messaging for the signed-in identity. Stored messages are fetched right after the start. The
 * relay is connected as soon as it can be reached.
 */
export function createMessageLifecycle(ports: MessageLifecyclePorts) {
  const { devices, calls, groups, groupStore, ingress, pulls, recovery, senders } = ports;
  let running: Run | undefined;
  let transport: RelayTransport | null = null;
  let isStopping = false;
  let realtimeNeeded = () => true;
  let lastOperation: Promise<unknown> = Promise.resolve();

  const session = () => running?.session ?? null;
  const isRealtimeNeeded = (): boolean => realtimeNeeded();
  const gate = createBlockListGate({ sameAccount });
  const syncRetry = createSyncRetry(() => syncThose(ASK_MISSED));
  /** The next sync leaves out peers whose messages were last fetched after this time. */
  let askedBefore = ASK_MISSED;
  let asksMissed = false;
  const offlineSync = createOfflineSync(async (isCurrent) => {
    const before = askedBefore;
    askedBefore = ASK_MISSED;
    asksMissed = before === ASK_MISSED;
    const merged = await pulls.run(isCurrent, before);
    if (isCurrent()) syncRetry.noteSync(pulls.isComplete);
    return merged;
  });
  const targeted = createTargetedPulls(ports, {
    session,
    isStopping: () => isStopping,
    offlineSync,
  });

  function sameAccount(other: DeviceSession | null): boolean {
    const own = session();
    if (!own || !other) return !own && !other;
    // Whose chats are on the screen. After a sign-in these are the new identity's, while messaging
    // may still run for the former one.
    const owner = ports.chats.ownerDid();
    const hasChats = !owner || bodyOf(owner) === bodyOf(own.did);
    return hasChats && own.did === other.did && own.deviceId === other.deviceId;
  }

  /** Runs sign-ins, sign-outs and reconnections one after the other. */
  function inTurn<T>(operation: () => Promise<T>): Promise<T> {
    const result = lastOperation.then(operation);
    lastOperation = result.catch(() => {});
    return result;
  }

  async function syncThose(before: number, afterCurrent = false): Promise<number> {
    if (isStopping) return -1;
    // Whether another sync has to follow the running one, for example because the running one only
    // fetches the messages of peers for whom an earlier sync failed.
    const isNext = afterCurrent || (asksMissed && before !== ASK_MISSED);
    // If several callers need another sync after the running one, they share it. It leaves out
    // peers whose messages were last fetched after the time `before`, so the latest time covers
    // what all callers want.
    if (isNext || !offlineSync.busy) askedBefore = Math.max(askedBefore, before);
    return offlineSync.run(isNext);
  }

  const syncOffline = ({ afterCurrent = false } = {}) => syncThose(ASK_ALL, afterCurrent);

  function pullAfterIdle(why: string): void {
    if (!running) return;
    sendWaiting();
    const ctx = { why, queued: offlineSync.busy };
    pushLog('call', 'info', 'catch-up pull', { ctx });
    // Fetches the messages that the relay didn't deliver. The stores have all of them after
    // `STORED_WITHIN_MS`. If a sync is already running, this one follows it, and leaves out the
    // peers whose messages the running one fetches after that time.
    syncThose(nowMonotonic() + STORED_WITHIN_MS, true).catch(
      logFailure('[relay-service] catch-up pull failed', { why }),
    );
  }

  async function start(next: RelayTransport): Promise<void> {
    const own = await devices.loadDeviceSession();
    const deps = own && (await ports.defaultDecryptorDeps());
    if (!own || !deps) {
      calls.stop();
      console.warn('[relay-service] 无设备会话(未登记),不启动');
      return;
    }
    await calls.start(own);
    const { rehandshakeAt, escapeRounds, rtFrontierFails } = recovery;
    for (const notes of [rehandshakeAt, escapeRounds, rtFrontierFails]) notes.clear();

    const life = new AbortController();
    transport = next;
    running = {
      startedAt: serverTimeNow(),
      session: own,
      deps,
      connection: createRelayConnection(
        { transport: next, session: own, signal: life.signal },
        {
          onIncoming: ingress.onIncoming,
          onConnected,
          isRealtimeNeeded,
          syncOffline,
          isSynced: () => pulls.isComplete,
          pullAfterIdle,
        },
      ),
      visibleFromReady: ports.loadGroupVisibleFrom(own.did),
      life,
    };
    senders.bindSenders();
    life.signal.addEventListener('abort', groupStore.subscribeMyGroups(groups.refreshGroupSubs));
    life.signal.addEventListener('abort', ports.contactStore.subscribe(pulls.pullNewContacts));
    console.log('[relay-service] started(store 通道就绪); 先离线补拉,随后连 Waku self=', own.did);
    pushLog('call', 'info', 'relay started', { ctx: { self: callTag(own.did) } });
    beginWork(running);
  }

  /** Starts what runs in the background while somebody is signed in. */
  function beginWork({ session: own, connection }: Run): void {
    const inBackground = (work: Promise<unknown>) =>
      void work.catch(logFailure('[relay-service] 启动后的后台工作失败:'));
    prewarmRelaySeed();
    ports.prewarmRelays();
    inBackground(connection.connect());
    inBackground(syncOffline());
    inBackground(
      devices
        .retryPendingPublish(own)
        .catch(() => {})
        .then(() => ports.requestDeviceCheck('relay-start')),
    );
    inBackground(devices.replaceOpksOnce(own));
    inBackground(devices.topUpOpksIfNeeded(own));
    inBackground(groups.reconcilePrivacyMembership());
  }

  /**
   * Sends waiting messages at once, because after a connection loss the next regular attempt can be
   * minutes away.
   */
  function sendWaiting(): void {
    groups.forgetEpochLooks();
    ports.chats.flushOutbox().catch(logFailure('[relay-service] 连上后补发失败:'));
    ports.sending.retryOwedReceipts();
  }

  function onConnected(): void {
    sendWaiting();
    calls.noteConnected();
    groups.refreshGroupSubs();
    groups.recoverRestoredGroupKeys(groupStore.getMyGroupIds());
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
    senders.unbindSenders();
    running?.life.abort();
    groups.releaseGroupSubscriptions();
    if (disconnect) {
      await transport?.disconnect().catch(logFailure('[relay-service] 断开中继失败(忽略):'));
      transport = null;
    }
    await lastBatch;
    // Forgets messages that wait for an earlier one, because another identity may sign in next. The
    // stores still have them.
    resetInboundGate();
    running?.deps.dispose();
    running = undefined;

    const { pushedCallInFlight, deliveredWm } = ingress;
    const { escapeRounds, rtFrontierFails } = recovery;
    for (const notes of [pushedCallInFlight, deliveredWm, escapeRounds, rtFrontierFails]) {
      notes.clear();
    }
    groups.clearGroupState();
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
    /** When messaging was started, or null if it doesn't run. */
    startedAt: (): number | null => running?.startedAt ?? null,
    isConnected: (): boolean => running?.connection.isConnected ?? false,
    visibleFromReady: async (): Promise<void> => void (await running?.visibleFromReady),

    /**
     * Switches messaging to the identity that is signed in now. If messaging already runs for this
     * identity and device id, it isn't restarted.
     */
    onAccountChanged: (next: RelayTransport): Promise<void> =>
      inTurn(async () => {
        const own = await devices.loadDeviceSession();
        calls.follow(own);
        const former = running?.session;
        if (!own || former?.did !== own.did || former.deviceId !== own.deviceId) {
          await teardown(false);
          await start(next);
        } else if (running?.connection.isConnected) noteNetStep('waku', 'ok');
      }),

    /**
     * Replaces the connection after the app was in the background for a while. The old one may be
     * dead without reporting that.
     */
    reconnect: (next: RelayTransport): Promise<void> =>
      inTurn(async () => {
        if (!(await devices.loadDeviceSession())) return;
        console.log('[relay-service] 回前台重连:停旧节点 → 起新节点');
        pushLog('call', 'info', 'relay reconnect (foreground)');
        await teardown(true);
        await start(next);
      }),

    stop: (): Promise<void> =>
      inTurn(async () => {
        await teardown(true);
        gate.openGate();
        calls.stop();
      }),

    /** Resolves when messaging is no longer being started, stopped or reconnected. */
    async whenSettled(): Promise<void> {
      for (let seen: unknown; seen !== lastOperation; await seen) seen = lastOperation;
    },

    /** Connects to the relay if necessary. Returns whether that worked before the time was over. */
    ensureWakuConnected: async (timeoutMs = CONNECT_MS): Promise<boolean> =>
      (await running?.connection.ensureConnected(timeoutMs)) ?? false,

    isRealtimeNeeded,
    setRealtimeNeeded(isNeeded: () => boolean): void {
      realtimeNeeded = isNeeded;
    },

    async refreshRealtime(reason: string): Promise<void> {
      if (running?.connection.isConnected) await transport?.refreshSubscriptions?.(reason);
    },

    /**
     * Makes live messages arrive again: connects to the relay at once, or renews lost
     * subscriptions.
     */
    async refreshRealtimeIfLost(reason: string): Promise<void> {
      if (running?.connection.isConnected) await transport?.refreshIfLost?.(reason);
      else if (reason === 'network') await running?.connection.connectAnew();
      else await running?.connection.connect();
    },
  };
}
