import './polyfills';
import './curve-tables';
import { identify } from '@libp2p/identify';
import {
  type Connection,
  ConnectionClosedError,
  type Libp2p,
  type Stream,
} from '@libp2p/interface';
import { mplex } from '@libp2p/mplex';
import { noise } from '@libp2p/noise';
import { lpStream } from '@libp2p/utils';
import { yamux } from '@libp2p/yamux';
import { type Multiaddr, multiaddr } from '@multiformats/multiaddr';
import { decode } from 'it-length-prefixed';
import { createLibp2p } from 'libp2p';
import { fromString } from 'uint8arrays/from-string';
import { toString as toText } from 'uint8arrays/to-string';
import { nodeKeysOf } from './node-keys';
import { createPreparedStreams } from './prepared-streams';
import { relayEncryption } from './relay-encryption';
import { relaySockets } from './relay-sockets';
import {
  FilterAction,
  FilterPush,
  FilterRequest,
  LegacyPush,
  Metadata,
  PROTOCOLS,
  PushRequest,
  Reply,
} from './relay-wire';

/**
 * The app's interface to the relay node.
 *
 * Each operation resolves to a JSON text and never rejects. `{"error": reason}` is a failure.
 * Everything else is a success, with an optional `result`. A relay is named by the peer id at
 * the end of its address, and must have been connected before.
 */
export interface WakuNativeModule {
  /**
   * Events are `{"type": "message" | "filter_health", "event": …}`, see `RelayEvents`. The second
   * type tells whether the relay still holds this device's subscriptions.
   */
  addListener(name: 'onWakuMessage', listener: Listener): { remove(): void };
  /** Creates the client of the relay network from a `NodeConfig`, and stops an earlier one. */
  newNode(configJson: string): Promise<string>;
  start(): Promise<string>;
  stop(): Promise<string>;
  peerId(): Promise<string>;
  connect(address: string, timeoutMs: number): Promise<string>;
  /**
   * Opens a stream in advance for a message that will follow within the time limit. This saves a
   * round trip.
   */
  lightpushPrepare(relayPeerId: string, timeoutMs: number): Promise<string>;
  /** Publishes `{payload, contentTopic, ephemeral}`. The payload is in base64. */
  lightpushPublish(
    messageJson: string,
    pubsubTopic: string,
    relayPeerId: string,
    timeoutMs: number,
  ): Promise<string>;
  /**
   * Subscribes to `{pubsubTopic, contentTopics}`. `result.subscriptions` lists those that the relay
   * has accepted.
   */
  filterSubscribe(filterJson: string, relayPeerId: string, timeoutMs: number): Promise<string>;
  filterUnsubscribe(filterJson: string, relayPeerId: string, timeoutMs: number): Promise<string>;
  /**
   * Closes the connections, and resolves to a JSON text with an `error`, if the relay doesn't
   * confirm the subscriptions in time. After the phone has changed its network, the old connections
   * are dead, but look open for another half minute.
   */
  checkNow(timeoutMs: number): Promise<string>;
}

export interface NodeConfig {
  clusterID: number;
  shards: number[];
  /** Seconds between two checks of the connections and subscriptions. */
  keepAliveInterval: number;
  /**
   * A secp256k1 private key in hex, which determines the peer id. Without it the peer id is random.
   */
  nodeKey?: string;
}

export interface RelayEvents {
  message: { pubsubTopic: string; wakuMessage: { contentTopic: string; payload: string } };
  /**
   * Tells whether the subscriptions at a relay still work: after each regular check, and at once if
   * the connection to that relay is lost.
   */
  filter_health: { healthy: boolean; error: string };
}

type Listener = (event: { json: string }) => void;
type Draft = { payload: string; contentTopic: string; ephemeral: boolean };
type Filter = { pubsubTopic: string; contentTopics: string[] };

/**
 * Each message may use a stream of its own. The default limits of the peer-to-peer library are too
 * low for many messages at once.
 */
const MANY_STREAMS = 1024;

/**
 * After a lost connection, the app first waits this long before it asks the relay whether the
 * subscriptions still exist. Each further wait is twice as long.
 */
const FIRST_CHECK_MS = 500;

const LIGHT_PUSH = [PROTOCOLS.lightPush, PROTOCOLS.lightPushLegacy];

/** Relays differ in the code with which they refuse a request because they get too many. */
const TOO_MANY_REQUESTS = [429, 503];

/** Each request has its own stream, so all of them can have the same id. */
const requestId = '1';

/**
 * Returns an error's message, or a general one for the event with which a socket fails to connect.
 */
function reasonOf(error: unknown): string {
  return error instanceof Error ? error.message : 'connection failed';
}

async function answer(operation: () => Promise<unknown>): Promise<string> {
  try {
    return JSON.stringify({ result: await operation() });
  } catch (error) {
    return JSON.stringify({ error: reasonOf(error) });
  }
}

/** Runs a task with a time limit, and rejects with a clear message if the task exceeds it. */
async function within<T>(ms: number, task: (signal: AbortSignal) => Promise<T>): Promise<T> {
  const signal = AbortSignal.timeout(ms);
  try {
    return await task(signal);
  } catch (error) {
    throw signal.aborted ? new Error(`relay did not answer within ${ms} ms`) : error;
  }
}

function granted({ statusCode, statusDesc }: { statusCode: number; statusDesc: string }): void {
  if (statusCode !== 200) throw new Error(`relay refused (${statusCode}): ${statusDesc}`);
}

/**
 * A client of the relay network. It publishes by the light push protocol and receives by the filter
 * protocol.
 */
export class RelayNode implements WakuNativeModule {
  #node: Libp2p | undefined;
  #nextCheck: ReturnType<typeof setTimeout> | undefined;
  #checkEveryMs = 0;
  #lifecycle: Promise<unknown> = Promise.resolve();
  #listeners = new Set<Listener>();
  #addresses = new Map<string, Multiaddr>();
  #lastTimestamp = 0n;
  #prepared = createPreparedStreams();

  /** The relay that holds the subscriptions, and the topics that the app has subscribed to. */
  #filter = { relay: '', topics: new Set<string>() };

  addListener(_name: 'onWakuMessage', listener: Listener): { remove(): void } {
    this.#listeners.add(listener);
    return { remove: () => this.#listeners.delete(listener) };
  }

  newNode(configJson: string): Promise<string> {
    return this.#inTurn(async () => {
      await this.#stop();
      const { clusterID, shards, keepAliveInterval, nodeKey } = JSON.parse(
        configJson,
      ) as NodeConfig;
      this.#checkEveryMs = keepAliveInterval * 1000;
      const keys = nodeKey ? nodeKeysOf(nodeKey) : undefined;
      const node = await createLibp2p({
        start: false,
        privateKey: keys?.privateKey,
        transports: [relaySockets],
        connectionEncrypters: [
          noise({ crypto: relayEncryption, staticNoiseKey: keys?.staticNoiseKey }),
        ],
        streamMuxers: [yamux(), mplex({ disconnectThreshold: MANY_STREAMS })],
        connectionGater: { denyDialMultiaddr: () => false },
        // The library's own limit is set so high that the callers' time limits apply.
        connectionManager: { addressDialTimeout: 60_000 },
        connectionMonitor: { pingInterval: this.#checkEveryMs },
        // Relays may ask who this node is. It doesn't ask them: the handshake has already proved
        // it, and checking their answers would block a phone for a moment.
        services: { identify: identify({ runOnConnectionOpen: false }) },
      });
      // Relays ask their clients to which network ("cluster") they belong, and disconnect those of
      // another one.
      await node.handle(PROTOCOLS.metadata, async (stream) => {
        await lpStream(stream).write(Metadata.encode({ clusterId: clusterID, shards }));
        await stream.close();
      });
      await node.handle(PROTOCOLS.filterPush, (stream) => this.#receive(stream), {
        maxInboundStreams: MANY_STREAMS,
      });
      node.addEventListener('peer:disconnect', ({ detail: peer }) => {
        if (peer.toString() !== this.#filter.relay) return;
        this.#report('connection to the relay was lost');
        this.#checkIn(Math.min(FIRST_CHECK_MS, this.#checkEveryMs));
      });
      this.#node = node;
    });
  }

  start(): Promise<string> {
    return this.#inTurn(async () => {
      await this.#current.start();
      this.#checkIn(this.#checkEveryMs);
    });
  }

  stop(): Promise<string> {
    return this.#inTurn(() => this.#stop());
  }

  peerId(): Promise<string> {
    return answer(async () => this.#current.peerId.toString());
  }

  connect(address: string, timeoutMs: number): Promise<string> {
    return answer(() => within(timeoutMs, (signal) => this.#reach(address, signal)));
  }

  lightpushPrepare(relayPeerId: string, timeoutMs: number): Promise<string> {
    const open = (signal: AbortSignal) => this.#open(relayPeerId, LIGHT_PUSH, signal);
    return answer(() => this.#prepared.prepare(relayPeerId, timeoutMs, open));
  }

  lightpushPublish(
    messageJson: string,
    pubsubTopic: string,
    relayPeerId: string,
    timeoutMs: number,
  ): Promise<string> {
    return answer(() => {
      const { payload, contentTopic, ephemeral } = JSON.parse(messageJson) as Draft;
      const message = {
        payload: fromString(payload, 'base64pad'),
        contentTopic,
        timestamp: this.#timestamp(),
        ephemeral,
      };
      const open = async (signal: AbortSignal) =>
        (await this.#prepared.take(relayPeerId, signal)) ??
        this.#open(relayPeerId, LIGHT_PUSH, signal);
      return this.#ask(open, timeoutMs, async (ask, protocol) => {
        if (protocol === PROTOCOLS.lightPush) {
          const request = PushRequest.encode({ requestId, pubsubTopic, message });
          return granted(Reply.decode(await ask(request)));
        }
        const request = LegacyPush.encode({ requestId, request: { pubsubTopic, message } });
        const { response } = LegacyPush.decode(await ask(request));
        if (!response.isSuccess) throw new Error(`relay refused: ${response.info}`);
      });
    });
  }

  filterSubscribe(filterJson: string, relayPeerId: string, timeoutMs: number): Promise<string> {
    return answer(async () => {
      const filter = JSON.parse(filterJson) as Filter;
      if (relayPeerId !== this.#filter.relay) {
        this.#filter = { relay: relayPeerId, topics: new Set() };
      }
      for (const topic of filter.contentTopics) this.#filter.topics.add(topic);
      await this.#askFilter('subscribe', relayPeerId, timeoutMs, filter);
      return { subscriptions: [filter] };
    });
  }

  filterUnsubscribe(filterJson: string, relayPeerId: string, timeoutMs: number): Promise<string> {
    return answer(async () => {
      const filter = JSON.parse(filterJson) as Filter;
      for (const topic of filter.contentTopics) this.#filter.topics.delete(topic);
      await this.#askFilter('unsubscribe', relayPeerId, timeoutMs, filter);
    });
  }

  checkNow(timeoutMs: number): Promise<string> {
    return answer(async () => {
      const { relay, topics } = this.#filter;
      if (topics.size === 0) return;
      await this.#askFilter('ping', relay, timeoutMs).catch((error) => {
        for (const connection of this.#current.getConnections()) connection.abort(error);
        throw error;
      });
    });
  }

  get #current(): Libp2p {
    if (this.#node === undefined) throw new Error('there is no relay node');
    return this.#node;
  }

  /**
   * Creating, starting and stopping run one after another, so a stop that is called during a start
   * waits until the node has started.
   */
  #inTurn(step: () => Promise<unknown>): Promise<string> {
    const done = this.#lifecycle.then(() => answer(step));
    this.#lifecycle = done;
    return done;
  }

  async #stop(): Promise<void> {
    clearTimeout(this.#nextCheck);
    this.#filter = { relay: '', topics: new Set() };
    this.#addresses.clear();
    const node = this.#node;
    this.#node = undefined;
    await node?.stop();
  }

  /**
   * Connects to a relay at one of its addresses. The library tries addresses with the same peer id
   * one after another, so that one that is useless here would hold up the others. That's why it
   * gets the address without the id, which is checked here. `force` asks for a new connection: one
   * that is in use must stay, even if the same place is also listed with an outdated id.
   */
  async #reach(address: string, signal: AbortSignal): Promise<void> {
    const [place = '', id = ''] = address.split('/p2p/');
    const connection = await this.#current.dial(multiaddr(place), { signal, force: true });
    const isRight = connection.remotePeer.toString() === id;
    // One connection is enough. If it is lost, the same address is used again.
    if (isRight && connection === this.#connectionTo(id)) {
      this.#addresses.set(id, multiaddr(address));
    } else await connection.close();
    if (!isRight) throw new Error(`another relay answered: ${connection.remotePeer}`);
  }

  /** Returns the open connection to a relay, or the first one if there are several. */
  #connectionTo(relayPeerId: string): Connection | undefined {
    return this.#current
      .getConnections()
      .find(({ status, remotePeer }) => status === 'open' && `${remotePeer}` === relayPeerId);
  }

  /** Opens a stream, and connects again if the connection was lost. */
  async #open(relayPeerId: string, protocols: string[], signal: AbortSignal): Promise<Stream> {
    const address = this.#addresses.get(relayPeerId);
    if (address === undefined) throw new Error(`relay "${relayPeerId}" was never connected`);
    const options = { signal, maxOutboundStreams: MANY_STREAMS };
    const node = this.#current;
    // `dialProtocol` would find an open connection, too, but first computes the relay's key from
    // its address, which is slow.
    const connection = this.#connectionTo(relayPeerId);
    try {
      if (connection) return await connection.newStream(protocols, options);
    } catch (error) {
      if (!(error instanceof ConnectionClosedError)) throw error;
      // A relay can close all streams and leave the socket open. Without this, the next attempt
      // would use that socket again.
      connection?.abort(error);
    }
    return node.dialProtocol(address, protocols, options);
  }

  /** Opens a stream on which `talk` sends its request and checks the relay's answer. */
  async #ask(
    open: (signal: AbortSignal) => Promise<Stream>,
    timeoutMs: number,
    talk: (ask: (request: Uint8Array) => Promise<Uint8Array>, protocol: string) => Promise<void>,
  ): Promise<void> {
    return within(timeoutMs, async (signal) => {
      const stream = await open(signal);
      const channel = lpStream(stream);
      const ask = async (request: Uint8Array): Promise<Uint8Array> => {
        await channel.write(request, { signal });
        return (await channel.read({ signal })).subarray();
      };
      try {
        await talk(ask, stream.protocol);
      } catch (error) {
        stream.abort(error as Error);
        throw error;
      }
      // The relay has already answered, so a failure to close the stream doesn't matter.
      stream.close().catch((error) => stream.abort(error));
    });
  }

  #askFilter(
    action: keyof typeof FilterAction,
    relayPeerId: string,
    timeoutMs: number,
    filter?: Filter,
  ): Promise<void> {
    const request = { requestId, action: FilterAction[action], ...filter };
    const open = (signal: AbortSignal) =>
      this.#open(relayPeerId, [PROTOCOLS.filterSubscribe], signal);
    return this.#ask(open, timeoutMs, async (ask) => {
      const reply = Reply.decode(await ask(FilterRequest.encode(request)));
      // A relay that is asked too often doesn't say whether it holds the subscriptions. They end
      // with the connection, and its loss is reported anyway.
      if (action === 'ping' && TOO_MANY_REQUESTS.includes(reply.statusCode)) return;
      granted(reply);
    });
  }

  async #receive(stream: Stream): Promise<void> {
    for await (const record of decode(stream)) {
      const { pubsubTopic, message } = FilterPush.decode(record.subarray());
      const { contentTopic } = message;
      const payload = toText(message.payload, 'base64pad');
      this.#emit('message', { pubsubTopic, wakuMessage: { contentTopic, payload } });
    }
    await stream.close();
  }

  /**
   * Schedules the next check of the subscriptions. After a lost connection the checks come quickly
   * at first, as the relay may be back at once.
   */
  #checkIn(ms: number): void {
    const node = this.#node;
    clearTimeout(this.#nextCheck);
    this.#nextCheck = setTimeout(async () => {
      const isHealthy = await this.#check();
      if (this.#node === node) {
        this.#checkIn(isHealthy ? this.#checkEveryMs : Math.min(2 * ms, this.#checkEveryMs));
      }
    }, ms);
  }

  /** Asks the relay whether it still holds the subscriptions. */
  async #check(): Promise<boolean> {
    if (this.#filter.topics.size === 0) return true;
    const error = await this.#askFilter('ping', this.#filter.relay, this.#checkEveryMs).then(
      () => '',
      reasonOf,
    );
    this.#report(error);
    return error === '';
  }

  #report(error: string): void {
    if (this.#filter.topics.size === 0) return;
    this.#emit('filter_health', { healthy: error === '', error });
  }

  #emit<T extends keyof RelayEvents>(type: T, event: RelayEvents[T]): void {
    const json = JSON.stringify({ type, event });
    for (const listener of [...this.#listeners]) listener({ json });
  }

  /**
   * The current time in nanoseconds, always later than in the call before. Relays drop duplicates,
   * and two messages with the same payload differ only in their timestamp.
   */
  #timestamp(): bigint {
    const now = BigInt(Date.now()) * 1_000_000n;
    this.#lastTimestamp = now > this.#lastTimestamp ? now : this.#lastTimestamp + 1n;
    return this.#lastTimestamp;
  }
}
