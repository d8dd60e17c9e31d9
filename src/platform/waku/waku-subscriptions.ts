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
/**
 * How many topics one request subscribes to at most. Relays limit this, but also how many requests
 * a device may send.
 */
const MOST_AT_ONCE = 30;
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

/**
 * Matches the reason if a relay has refused a request, but not with the code for too many requests.
 * It may accept one with fewer topics.
 */
const MAY_BE_TOO_LARGE = /^relay refused \((?!429)/;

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

/** The subscriptions of one connection. Requests to the relay are sent one after another. */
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

  /** How many topics the next request may have. Refusals halve it, and successes double it. */
  let atOnce = MOST_AT_ONCE;
  /** Ends the repeated attempts when `refresh` subscribes to all topics anew. */
  let patience = new AbortController();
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

  /** Tries topics again that the relay hasn't accepted, after all that wait in the queue now. */
  function subscribeUnconfirmed(): void {
    void inTurn(async () => {
      for (const topic of handlers.topics()) {
        if (confirmed.get(topic) !== relays.current && !inLine.has(topic)) subscribeInTurn(topic);
      }
    });
  }

  function subscribeInTurn(topic: string): void {
    inLine.add(topic);
    void enqueue(() => {
      // The first task takes the topics of the next ones along, and those then have nothing to do.
      const topics = [...inLine].slice(0, atOnce);
      for (const taken of topics) inLine.delete(taken);
      return subscribePatiently(topics);
    });
  }

  async function subscribePatiently(topics: readonly string[]): Promise<void> {
    const { signal: over } = patience;
    for (let attempt = 1; attempt <= ATTEMPTS; attempt += 1) {
      if (attempt > 1) await wait(BACKOFF_MS * (attempt - 1), signal, over);
      const wanted = topics.filter(isWanted);
      if (over.aborted || wanted.length === 0) return;

      const relay = relays.current;
      const refusal = await filter.subscribe(wanted, relay);
      if (
        refusal &&
        MAY_BE_TOO_LARGE.test(refusal.reason) &&
        wanted.length > 1 &&
        // Some relays also say 503 if they get too many requests. Then they refuse a single topic in
        // the same words, and a pause may be enough. If it isn't, smaller requests are tried anyway.
        (attempt > 1 ||
          (await filter.subscribe(wanted.slice(-1), relay))?.reason !== refusal.reason)
      ) {
        // The relay takes fewer topics at once, or refuses one of them, but would take the others.
        atOnce = Math.ceil(wanted.length / 2);
        for (const topic of wanted) subscribeInTurn(topic);
        return;
      }
      for (const topic of wanted.filter(isWanted)) {
        const ctx = { attempt, ct: topicTag(topic) };
        if (!refusal) {
          console.log('[waku-native] filterSubscribe ✓', topic);
          if (attempt > 1) {
            logNoise(`sub-ok:${topic}`, 'info', 'filter subscribe ok after retry', ctx);
          }
          confirm(topic, relay, '订上了');
          continue;
        }

        const { kind, reason } = refusal;
        const err = reasonTag(reason);
        logNoise(`sub-fail:${topic}`, 'warn', `filter subscribe ${kind}`, { ...ctx, err });
        const outcome = kind === 'rejected' ? '被拒' : '抛错';
        console.warn(
          `[waku-native] filterSubscribe ${outcome}(第 ${attempt} 次) ct=${topic}: ${reason}`,
        );
      }
      if (!refusal) {
        atOnce = Math.min(2 * atOnce, MOST_AT_ONCE);
        return;
      }
      await wait(PAUSE_MS, signal, over);
    }
    for (const topic of topics.filter(isWanted)) {
      console.warn(
        `[waku-native] ⚠️ filterSubscribe 最终失败 ct=${topic}(已试 ${ATTEMPTS} 次) —— 该 topic 收不到实时消息,只能靠补拉`,
      );
      confirmed.delete(topic);
      health.set(false, `ct=${topic} 重试 ${ATTEMPTS} 次仍失败`);
    }
    // If the relay has refused all topics, no other one tells when it accepts them again.
    if (confirmed.size === 0 && ports.isRealtimeNeeded()) {
      void wait(BACKOFF_MS * ATTEMPTS, signal).then(subscribeUnconfirmed);
    }
  }

  /** Subscribes to topics with a single attempt. If it fails, the next relay may be better. */
  async function subscribeOnce(topics: readonly string[], why: string): Promise<void> {
    const wanted = topics.filter(isWanted);
    if (wanted.length === 0) return;
    const relay = relays.current;
    const refusal = await filter.subscribe(wanted, relay);
    for (const topic of wanted.filter(isWanted)) {
      if (!refusal) {
        confirm(topic, relay, `重新订上了(${why})`);
        continue;
      }
      const { kind, reason } = refusal;
      const ctx = { why, ct: topicTag(topic), err: reasonTag(reason) };
      logNoise(`sub-fail:${topic}`, 'warn', `filter resubscribe ${kind}`, ctx);
      if (!why.startsWith(FAILOVER)) failOver(relay, `resubscribe:${why}`);
    }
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
    patience.abort();
    patience = new AbortController();
    inLine.clear();
    wasLostWhileIdle = false;
    confirmed.clear();
    const topics = handlers.topics();
    logCall('waku resubscribe', { why, topics: topics.length });
    while (topics.length > 0) {
      const next = topics.splice(0, atOnce);
      void enqueue(() => subscribeOnce(next, why));
    }
    await inTurn(async () => {
      isRefreshing = false;
      const next = nextRefresh;
      nextRefresh = '';
      if (next && !signal.aborted) void refresh(next);
      // Nothing else would soon try the topics again that failed. Some relays take one request a
      // second, and that was the question that told of the loss.
      else subscribeUnconfirmed();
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
        enqueue(async () => {
          // Somebody may have subscribed again meanwhile.
          if (handlers.has(topic)) return;
          confirmed.delete(topic);
          await filter.unsubscribe(topic, relays.current);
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
