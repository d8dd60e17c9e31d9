import { serverTimeNow } from '@/core/server-clock';
import { markColdStart } from '@/diagnostics/cold-start';
import { pushCallNoise, pushLog } from '@/diagnostics/push-diag-log';
import { logFailure, messageOf } from '@/lib/errors';
import { wait } from '@/lib/wait';
import type { DeviceSession } from '@/services/e2ee/device-record';
import { did16 } from '@/services/e2ee/device-signer';
import { addNetMs } from '@/services/http/net-time';
import type { RelayTransport } from '@/services/relay/relay-transport';
import { subscribeTopic } from '@/services/relay/topics';
import { pauseAfterFailure } from '@/services/runtime/watch-return';
import { isPhoneOffline, noteNetStep } from './net-phase';

const RETRY_MS = 20_000;
const POLL_MS = 200;
/** How often messages are fetched from the stores while none can arrive over the relay. */
const FALLBACK_MS = 30_000;

export interface RelayConnectionPorts {
  onIncoming(payload: Uint8Array, ownDid: Uint8Array, priority: 'high'): Promise<unknown>;
  /** Called when the relay is connected, to start other work that needs it. */
  onConnected(): void;
  /** Whether new messages must arrive at once now, for example because the app is open. */
  isRealtimeNeeded(): boolean;
  syncOffline(): Promise<number>;
  /** Whether the last sync could fetch the messages of all peers and groups from the stores. */
  isSynced(): boolean;
  pullAfterIdle(why: string): void;
}

export type RelayConnection = ReturnType<typeof createRelayConnection>;

/** Receives an identity's messages from the relay, until the signal is aborted. */
export function createRelayConnection(
  {
    transport,
    session,
    signal,
  }: { transport: RelayTransport; session: DeviceSession; signal: AbortSignal },
  ports: RelayConnectionPorts,
) {
  let isConnecting = false;
  let isConnected = false;
  /** Whether the phone has changed its network since the last attempt to connect began. */
  let isOutdated = false;
  /** Ends the pause before the next attempt to connect. */
  let retry = new AbortController();
  let fallback: AbortController | undefined;

  signal.addEventListener('abort', stopFallback);

  async function connect(): Promise<void> {
    if (isConnecting || isConnected || signal.aborted) return;
    retry.abort();
    isConnecting = true;
    isOutdated = false;
    const startedAt = serverTimeNow();
    try {
      await transport.connect();
      addNetMs(serverTimeNow() - startedAt);
      if (signal.aborted) return;
      listen();
      isConnected = true;
    } catch (error) {
      return fail(error);
    } finally {
      isConnecting = false;
    }

    markColdStart('waku');
    noteNetStep('waku', 'ok');
    const ms = serverTimeNow() - startedAt;
    pushLog('call', 'info', 'waku connected', { ctx: { ms } });
    watch();
    ports.onConnected();
  }

  function fail(error: unknown): void {
    const err = messageOf(error);
    if (signal.aborted) {
      pushLog('call', 'info', 'waku connect superseded', { ctx: { err: err.slice(0, 120) } });
      return;
    }
    if (isOutdated) return void setTimeout(connect);
    const ctx = { err: err.slice(0, 200), retryMs: RETRY_MS };
    pushCallNoise('waku-connect-fail', 'warn', 'waku connect failed', ctx);
    noteNetStep('waku', 'fail');
    console.warn('[relay-service] ⚠️ Waku 连接失败,store 通道继续,20s 后重试:', err);
    void connectLater();
    startFallback();
  }

  async function connectLater(): Promise<void> {
    retry = new AbortController();
    const { signal: over } = retry;
    await pauseAfterFailure(RETRY_MS, signal, over);
    if (!over.aborted) await connect();
  }

  function listen(): void {
    const topic = subscribeTopic(session.did);
    const ownDid = did16(session.did);
    // Live messages are processed before old ones that are being fetched at the same time.
    const take = (payload: Uint8Array) => void ports.onIncoming(payload, ownDid, 'high');
    untilEnd(transport.subscribe(topic, take));
    console.log('[relay-service] ✓ Waku 已连接,订阅', topic);
  }

  function watch(): void {
    untilEnd(
      transport.onFilterHealth?.((isHealthy) => (isHealthy ? stopFallback() : startFallback())),
    );
    untilEnd(transport.onRealtimeRecovered?.(() => ports.pullAfterIdle('realtime-recovered')));
    transport.setRealtimeNeeded?.(ports.isRealtimeNeeded);
  }

  function untilEnd(end: (() => void) | undefined): void {
    if (end) signal.addEventListener('abort', end);
  }

  function startFallback(): void {
    if (fallback || signal.aborted) return;
    console.warn('[relay-service] 实时收不到 → 每 30s 补拉一次,直到恢复');
    const ctx = { everyMs: FALLBACK_MS };
    pushCallNoise('filter-down-pull', 'warn', 'filter-down pull started', ctx);
    fallback = new AbortController();
    void pullRepeatedly(fallback.signal);
  }

  async function pullRepeatedly(over: AbortSignal): Promise<void> {
    while (!over.aborted) {
      // Fetches messages from the stores while none can arrive over the relay, but not without a
      // network: that would cause several failing requests for each chat, over and over. If the
      // last sync reached the stores there is a network, whatever the phone reports.
      if (ports.isRealtimeNeeded() && (!isPhoneOffline() || ports.isSynced())) {
        ports.syncOffline().catch(logFailure('[relay-service] 补拉失败:'));
      }
      await wait(FALLBACK_MS, over);
    }
  }

  function stopFallback(): void {
    if (!fallback) return;
    fallback.abort();
    fallback = undefined;
    console.log('[relay-service] filter 恢复 → 停止补拉');
    pushCallNoise('filter-down-pull', 'info', 'filter-down pull stopped');
  }

  return {
    get isConnected(): boolean {
      return isConnected && !signal.aborted;
    },
    connect,

    /**
     * Begins a new attempt to connect. A running one would wait for its timeout on a network that
     * is gone.
     */
    async connectAnew(): Promise<void> {
      if (!isConnecting) return connect();
      isOutdated = true;
      await transport.disconnect();
    },

    /**
     * Connects to the relay at once if necessary. Returns whether that worked before the time was
     * over.
     */
    async ensureConnected(timeoutMs: number): Promise<boolean> {
      void connect();
      const deadline = serverTimeNow() + timeoutMs;
      while (!isConnected && !signal.aborted && serverTimeNow() < deadline) {
        await wait(POLL_MS, signal);
      }
      return isConnected && !signal.aborted;
    },
  };
}
