import { logFailure } from '@/lib/errors';
import { createQueue } from '@/lib/queue';
import { wait } from '@/lib/wait';
import type { RelayEvents } from '@/platform/relay-node/relay-node';
import { createWakuEcho } from './waku-echo';
import { createWakuFilter } from './waku-filter';
import type { createFilterHealth } from './waku-filter-health';
import { createWakuHandlers } from './waku-handlers';
import { reasonTag, topicTag, type WakuLog } from './waku-log';
import { createSubscriptionRecovery } from './waku-recovery';
import type { createWakuRelays, WakuLink } from './waku-relays';

const ATTEMPTS = 4;
const PAUSE_MS = 400;
/**
 * Added to `PAUSE_MS` before the second attempt to subscribe to a topic. Each further attempt waits
 * this much longer.
 */
const BACKOFF_MS = 1200;
/** Relays drop subscriptions that aren't renewed. */
const REFRESH_MS = 120_000;
/**
 * How long a relay may take to confirm the subscriptions after the phone has changed its network.
 */
const ALIVE_MS = 5000;
/**
 * How long a relay may take to confirm the subscriptions if the phone's network hasn't changed. On
 * a slow connection, messages that are being fetched delay the answer.
 */
const PATIENT_MS = 10_000;

/**
 * The reason given when all topics are subscribed again because the app has changed to another
 * relay. If that fails, the app doesn't change again.
 */
const FAILOVER = 'relay-failover';

interface WakuSubscriptionsPorts extends Pick<WakuLog, 'logCall' | 'logNoise'> {
  pubsubTopic: string;
  relays: ReturnType<typeof createWakuRelays>;
  health: ReturnType<typeof createFilterHealth>;
  /**
   * Whether messages have to arrive at once. Can only be false in the background, if pushes wake
   * the app.
   */
  isRealtimeNeeded(): boolean;
  notifyRecovered(): void;
}

/** The subscriptions of one connection. Topics are subscribed one after another. */
export function createWakuSubscriptions({ node, signal }: WakuLink, ports: WakuSubscriptionsPorts) {
  const { pubsubTopic, relays, health, logCall, logNoise } = ports;
  const handlers = createWakuHandlers();
  const filter = createWakuFilter(node, pubsubTopic);
  /** For each topic, the relay that last confirmed the subscription to it. */
  const confirmed = new Map<string, string>();
  /** Topics that wait in the queue to be subscribed. */
  const inLine = new Set<string>();
  const inTurn = createQueue();
  const recovery = createSubscriptionRecovery(() => {
    if (!signal.aborted) ports.notifyRecovered();
  });

  let isRefreshing = false;
  let nextRefresh = '';
  let wasLostWhileIdle = false;

  const isWanted = (topic: string): boolean => !signal.aborted && handlers.has(topic);

  function enqueue(task: () => Promise<void>): Promise<void> {
    const end = recovery.begin();
    return inTurn(async () => {
      if (!signal.aborted) await task();
    }).finally(end);
  }

  function confirm(topic: string, relay: string, why: string): void {
    const isNew = confirmed.get(topic) !== relay;
    confirmed.set(topic, relay);
    const isBack = health.set(true, `ct=${topic} ${why}`);
    // The relay accepts subscriptions again, so topics that it had refused are tried again. Nothing
    // else would do this soon.
    if (isBack && !isRefreshing) subscribeUnconfirmed();
    if (!isNew) return;
    logNoise('sub-recovered', 'info', 'filter subscription confirmed', { ct: topicTag(topic) });
    recovery.confirmed();
  }

  function subscribeUnconfirmed(): void {
    for (const topic of handlers.topics()) {
      if (!confirmed.has(topic) && !inLine.has(topic)) subscribeInTurn(topic);
    }
  }

  function subscribeInTurn(topic: string): void {
    inLine.add(topic);
    void enqueue(() => {
      inLine.delete(topic);
      return subscribePatiently(topic);
    });
  }

  async function subscribePatiently(topic: string): Promise<void> {
    for (let attempt = 1; attempt <= ATTEMPTS; attempt += 1) {
      if (attempt > 1) await wait(BACKOFF_MS * (attempt - 1), signal);
      if (!isWanted(topic)) return;

      const relay = relays.current;
      const refusal = await filter.subscribe(topic, relay);
      if (!isWanted(topic)) return;
      const ctx = { attempt, ct: topicTag(topic) };
      if (!refusal) {
        console.log('[waku-native] filterSubscribe ✓', topic);
        if (attempt > 1) {
          logNoise(`sub-ok:${topic}`, 'info', 'filter subscribe ok after retry', ctx);
        }
        return confirm(topic, relay, '订上了');
      }

      const { kind, reason } = refusal;
      const err = reasonTag(reason);
      logNoise(`sub-fail:${topic}`, 'warn', `filter subscribe ${kind}`, { ...ctx, err });
      const outcome = kind === 'rejected' ? '被拒' : '抛错';
      console.warn(
        `[waku-native] filterSubscribe ${outcome}(第 ${attempt} 次) ct=${topic}: ${reason}`,
      );
      await wait(PAUSE_MS, signal);
    }
    if (!isWanted(topic)) return;
    console.warn(
      `[waku-native] ⚠️ filterSubscribe 最终失败 ct=${topic}(已试 ${ATTEMPTS} 次) —— 该 topic 收不到实时消息,只能靠补拉`,
    );
    confirmed.delete(topic);
    health.set(false, `ct=${topic} 重试 ${ATTEMPTS} 次仍失败`);
  }

  /** Subscribes to a topic with a single attempt. If it fails, the next relay may be better. */
  async function subscribeOnce(topic: string, why: string): Promise<void> {
    if (!handlers.has(topic)) return;
    const relay = relays.current;
    const refusal = await filter.subscribe(topic, relay);
    if (!isWanted(topic)) return;
    if (!refusal) return confirm(topic, relay, `重新订上了(${why})`);

    const { kind, reason } = refusal;
    const ctx = { why, ct: topicTag(topic), err: reasonTag(reason) };
    logNoise(`sub-fail:${topic}`, 'warn', `filter resubscribe ${kind}`, ctx);
    if (!why.startsWith(FAILOVER)) failOver(relay, `resubscribe:${why}`);
  }

  function failOver(failed: string, why: string): void {
    const hasMoved = relays.leave(failed, why);
    if (hasMoved && handlers.topics().length > 0) void refresh(`${FAILOVER}:${why}`);
  }

  /**
   * Subscribes to all topics again. If this is already running, another round follows only if the
   * relay has changed.
   */
  async function refresh(why: string): Promise<void> {
    if (isRefreshing) {
      if (why.startsWith(FAILOVER)) nextRefresh = why;
      return inTurn(async () => {});
    }
    isRefreshing = true;
    wasLostWhileIdle = false;
    confirmed.clear();
    logCall('waku resubscribe', { why, topics: handlers.topics().length });
    for (const topic of handlers.topics()) void enqueue(() => subscribeOnce(topic, why));
    await inTurn(async () => {
      isRefreshing = false;
      const next = nextRefresh;
      nextRefresh = '';
      if (next && !signal.aborted) void refresh(next);
      // The relay has accepted at least one topic, so those that failed are tried again now.
      // Nothing else would do this soon.
      else if (confirmed.size > 0) subscribeUnconfirmed();
    });
  }

  /** Handles the report whether the relay still holds this device's subscriptions. */
  function noteHealth({ healthy, error = '' }: Partial<RelayEvents['filter_health']>): void {
    const ctx = { healthy, err: reasonTag(error) };
    logNoise('filter-native', healthy ? 'info' : 'warn', 'native filter ping', ctx);
    if (healthy) return;
    confirmed.clear();
    if (!ports.isRealtimeNeeded()) {
      wasLostWhileIdle = true;
      return;
    }
    health.set(false, `原生探测:订阅已失效 ${error.slice(0, 80)}`);
    void refresh('native-ping-failed');
  }

  return {
    count: (): number => handlers.topics().length,
    failOver,
    refresh,
    hearsItself: createWakuEcho({ ...{ node, signal, relays, filter, handlers }, pubsubTopic }),
    refreshIfLost: async (why: string): Promise<void> => {
      if (wasLostWhileIdle || confirmed.size === 0) await refresh(why);
      // The relay may have lost the subscriptions without this device noticing. If so, this check
      // leads to a `filter_health` event.
      else await node.checkNow(why === 'network' ? ALIVE_MS : PATIENT_MS);
    },

    subscribe(topic: string, handler: (payload: Uint8Array) => void): () => void {
      const remove = handlers.add(topic, handler);
      subscribeInTurn(topic);
      return () => {
        if (signal.aborted || !remove()) return;
        enqueue(() => {
          confirmed.delete(topic);
          return filter.unsubscribe(topic, relays.current);
        }).catch(
          // A failure isn't logged after the connection has ended, because the relay has then
          // dropped all subscriptions anyway.
          (error) =>
            signal.aborted || logFailure('[waku-native] filter unsubscribe failed:')(error),
        );
      };
    },

    /** Renews all subscriptions regularly until the connection ends. */
    async keepRefreshing(): Promise<void> {
      await wait(REFRESH_MS, signal);
      while (!signal.aborted) {
        for (const topic of handlers.topics()) subscribeInTurn(topic);
        await wait(REFRESH_MS, signal);
      }
    },

    /** Handles an event that the connection to the relay reports. Damaged events are dropped. */
    hear(json: string): void {
      try {
        const { type, event = {} } = JSON.parse(json) as { type?: string; event?: object };
        if (type === 'message') handlers.deliver(event, json);
        else if (type === 'filter_health') noteHealth(event);
        else console.log('[waku-native] signal type=', type);
      } catch (error) {
        logFailure('[waku-native] 信号解析失败:')(error);
      }
    },
  };
}
