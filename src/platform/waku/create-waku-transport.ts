import { logFailure } from '@/lib/errors';
import { limitTime } from '@/lib/limit-time';
import { createListeners } from '@/lib/listeners';
import { createSharedRuns } from '@/lib/shared-runs';
import { pause as realPause } from '@/lib/wait';
import type { NodeConfig } from '@/platform/relay-node/relay-node';
import type { RelayTransport } from '@/services/relay/relay-transport';
import { createFilterHealth } from './waku-filter-health';
import { LISTENER_FAILED, peerTag, reasonTag, traceSelfPeerId, type WakuLog } from './waku-log';
import { checkErr, type WakuNativeModule } from './waku-native';
import { createWakuPublish, NOT_CONNECTED } from './waku-publish';
import { createWakuRelays } from './waku-relays';
import { createWakuSubscriptions } from './waku-subscriptions';

const KEEP_ALIVE_S = 20;
/** How long to wait until the app's Waku node has stopped. */
const STOP_MS = 5000;
/** How long a stream that was opened in advance waits for its message. */
const PREPARED_MS = 3000;

interface Relay {
  wakuMultiaddrs: readonly string[];
}

interface WakuTransportPorts<R extends Relay> extends WakuLog {
  loadNode(): Promise<WakuNativeModule>;
  network(): { clusterId: number; shard: number; shards: readonly number[] };
  /** If this resolves to an empty text, the node gets a new peer id at every start. */
  nodeKey(): Promise<string>;
  relays(): Promise<readonly R[]>;
  relaySelector: {
    /** Returns the peer id of the relay to prefer. Empty if none is known to be good. */
    preferredPeerId(relays: readonly R[]): string;
    reportFailure(peerId: string): void;
  };
  /** Returns the reason if relays will never accept the message, so that it isn't sent again. */
  refusedForGood(error: unknown): string | undefined;
  now?(): number;
  pause?(ms: number): Promise<void>;
}

/** Connects to the relays, talks to one of them, and switches to the next one if it fails. */
export function createWakuTransport<R extends Relay>(ports: WakuTransportPorts<R>) {
  const { relaySelector, now = Date.now, pause = realPause } = ports;
  const { trace, logCall, logNoise } = ports;
  const health = createFilterHealth({ logNoise });
  const recovered = createListeners<[]>(LISTENER_FAILED);
  const attempts = createSharedRuns<void>();

  let state: RelayTransport['state'] = 'idle';
  /**
   * Ends the work of the current connection. `disconnect` aborts it, and each `connect` creates a
   * new one.
   */
  let life = new AbortController();
  let connection: ReturnType<typeof open> | undefined;
  let lastStop: Promise<unknown> = Promise.resolve();
  let realtimeNeeded = () => true;

  function isRealtimeNeeded(): boolean {
    try {
      return realtimeNeeded();
    } catch {
      return true;
    }
  }

  function open(node: WakuNativeModule, signal: AbortSignal) {
    const { clusterId, shard } = ports.network();
    const pubsubTopic = `/waku/2/rs/${clusterId}/${shard}`;
    const relays = createWakuRelays({ node, signal }, { relaySelector, logCall });
    const subscriptions = createWakuSubscriptions(
      { node, signal },
      {
        pubsubTopic,
        relays,
        health,
        isRealtimeNeeded,
        notifyRecovered: () => recovered.tell(),
        logCall,
        logNoise,
      },
    );
    const listener = node.addListener('onWakuMessage', ({ json }) => subscriptions.hear(json));
    signal.addEventListener('abort', () => listener.remove());
    return { node, pubsubTopic, relays, subscriptions, failOver: subscriptions.failOver };
  }

  async function connectOnce(): Promise<void> {
    const startedAt = now();
    life = new AbortController();
    const { signal } = life;
    state = 'connecting';
    const step: Step = (work) =>
      work.finally(() => {
        if (signal.aborted) throw new Error('waku: connect superseded by a disconnect');
      });

    try {
      await step(lastStop);
      const own = open(await step(ports.loadNode()), signal);
      connection = own;
      await startNode(own.node, step);
      const relay = await dialRelays(own.relays, step);
      const dialFails = own.relays.failures.length;
      logCall('waku node up', { peer: peerTag(relay), dialFails });
      trace('waku.up', { relay: peerTag(relay), ms: now() - startedAt, fails: dialFails });
      state = 'connected';
      void own.subscriptions.keepRefreshing();
    } catch (error) {
      if (!signal.aborted) await disconnect();
      throw error;
    }
  }

  async function startNode(node: WakuNativeModule, step: Step): Promise<void> {
    const { clusterId, shards } = ports.network();
    const noKey = logFailure('[waku-native] 节点密钥推导失败:');
    const nodeKey = await step(ports.nodeKey().catch(noKey));
    const config: NodeConfig & { relay: false } = {
      clusterID: clusterId,
      shards: [...shards],
      relay: false,
      keepAliveInterval: KEEP_ALIVE_S,
      ...(nodeKey && { nodeKey }),
    };
    const identity = nodeKey ? '(固定 nodeKey → peer ID 稳定)' : '(随机 nodeKey)';
    console.log('[waku-native] newNode', identity);
    checkErr(await step(node.newNode(JSON.stringify(config))));
    checkErr(await step(node.start()));
    traceSelfPeerId(ports, node).catch(logFailure('[waku-native] peer ID 读取失败:'));
  }

  async function dialRelays(
    relays: ReturnType<typeof createWakuRelays>,
    step: Step,
  ): Promise<string> {
    const known = await step(ports.relays());
    const addresses = known.flatMap(({ wakuMultiaddrs }) => wakuMultiaddrs);
    const preferred = relaySelector.preferredPeerId(known);
    const isDialled = await step(relays.dialAll(addresses, preferred));
    const { current, failures } = relays;
    if (!isDialled) throw new Error(`waku: 所有 relay 地址都拨不通 —— ${failures.join(' | ')}`);
    const missing = failures.length > 0 ? `(${failures.length} 个地址暂未拨通)` : '';
    console.log('[waku-native] relayPeerId =', current, missing);
    return current;
  }

  async function disconnect(): Promise<void> {
    attempts.forgetAll();
    const own = connection;
    if (state !== 'connecting') {
      logCall('waku disconnect', { state, topics: own?.subscriptions.count() ?? 0 });
    }
    trace('waku.down', { state });
    state = 'closed';
    connection = undefined;
    life.abort();
    if (own) lastStop = stop(own.node);
    await lastStop;
  }

  async function stop(node: WakuNativeModule): Promise<void> {
    const stopped = node.stop().then(checkErr);
    await limitTime(stopped, STOP_MS, () => new Error(`no end within ${STOP_MS} ms`)).catch(
      (error) => {
        logCall('waku stop failed', { err: reasonTag(error) });
        logFailure('[waku-native] stop 失败(节点可能仍在运行):')(error);
      },
    );
  }

  const connected = () => (state === 'connected' ? connection?.subscriptions : undefined);

  return {
    get state() {
      return state;
    },
    connect: (): Promise<void> =>
      state === 'connected' ? Promise.resolve() : attempts.run('', connectOnce),
    disconnect,
    publish: createWakuPublish({ ...ports, outlet: () => connection, now, pause }),

    preparePublish(): void {
      // If no stream can be opened in advance, `publish` opens one itself.
      void connection?.node.lightpushPrepare(connection.relays.current, PREPARED_MS);
    },

    subscribe(topic: string, handler: (payload: Uint8Array) => void): () => void {
      if (!connection) throw new Error(NOT_CONNECTED);
      return connection.subscriptions.subscribe(topic, handler);
    },

    onFilterHealth: health.watch,
    onRealtimeRecovered: recovered.add,
    setRealtimeNeeded(isNeeded: () => boolean): void {
      realtimeNeeded = isNeeded;
    },
    hearsItself: async (topic: string, withinMs?: number): Promise<boolean> =>
      (await connected()?.hearsItself(topic, withinMs)) ?? false,
    refreshSubscriptions: async (why: string): Promise<void> => connected()?.refresh(why),
    refreshIfLost: async (why: string): Promise<void> => connected()?.refreshIfLost(why),
  } satisfies RelayTransport;
}

/** Waits for a step of connecting. Rejects if `disconnect` was called meanwhile. */
type Step = <T>(work: Promise<T>) => Promise<T>;
