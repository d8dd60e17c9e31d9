import './websocket';
import '@/platform/relay-node/polyfills';
import { privateKeyFromRaw } from '@libp2p/crypto/keys';
import { identify } from '@libp2p/identify';
import type { Connection } from '@libp2p/interface';
import { mplex } from '@libp2p/mplex';
import { noise } from '@libp2p/noise';
import { type LengthPrefixedStream, lpStream } from '@libp2p/utils';
import { webSockets } from '@libp2p/websockets';
import { yamux } from '@libp2p/yamux';
import { sha256 } from '@noble/hashes/sha2.js';
import { createLibp2p } from 'libp2p';
import { concat } from 'uint8arrays/concat';
import { fromString } from 'uint8arrays/from-string';
import { toString as toText } from 'uint8arrays/to-string';
import {
  FilterAction,
  FilterPush,
  FilterRequest,
  LegacyPush,
  type Message,
  Metadata,
  PROTOCOLS,
  PushRequest,
  Reply,
} from '@/platform/relay-node/relay-wire';

export interface RelayOptions {
  /** The port on 127.0.0.1. By default a free one is chosen. */
  port?: number;
  /** A secp256k1 private key in hex. The default is fixed, so that clients know the peer id. */
  nodeKey?: string;
  clusterId?: number;
  shards?: number[];
  /**
   * Behaves like older relays: they accept messages only by light push 2 (newer ones also by 3),
   * run several streams over one connection only by mplex (newer ones also by yamux), and deliver
   * each message over a new stream (newer ones reuse one).
   */
  legacy?: boolean;
  /**
   * Called for each message before it is passed on. If it returns false, the message isn't passed
   * on, though its sender is told that it was. An error becomes the reason of a refusal.
   */
  onMessage?(message: Message, pubsubTopic: string): unknown;
}

export interface Relay {
  /** The address that clients connect to, ending in the peer id. */
  readonly address: string;
  /** The number of connected clients that have sent a request. */
  clients(): number;
  /** Delivers a payload to the subscribers of a content topic, although nobody has published it. */
  deliver(contentTopic: string, payload: Uint8Array): void;
  stop(): Promise<void>;
}

interface Client {
  /**
   * Resolves once the client has named the relay's own `clusterId`. Rejects if it names another.
   */
  readonly admitted: Promise<void>;
  readonly contentTopics: Set<string>;
  push(record: Uint8Array): Promise<void>;
}

/** Returns the hash that identifies a message. A second one with the same hash isn't passed on. */
function hashOf(pubsubTopic: string, { payload, contentTopic, timestamp }: Message): string {
  const time = new DataView(new ArrayBuffer(8));
  time.setBigInt64(0, timestamp);
  const parts = [fromString(pubsubTopic), payload, fromString(contentTopic)];
  return toText(sha256(concat([...parts, new Uint8Array(time.buffer)])), 'hex');
}

async function replyTo(requestId: string, request: () => void | Promise<void>) {
  try {
    await request();
    return Reply.encode({ requestId, statusCode: 200, statusDesc: 'OK' });
  } catch (error) {
    return Reply.encode({ requestId, statusCode: 400, statusDesc: (error as Error).message });
  }
}

/**
 * Runs a relay on this machine, for tests and local use: messages come in by light push and go out
 * to filter subscribers, the sender included. It knows no other relays and keeps no messages.
 */
export async function startRelay({
  port = 0,
  nodeKey = '01'.repeat(32),
  clusterId = 1,
  shards = [0],
  legacy = false,
  onMessage,
}: RelayOptions = {}): Promise<Relay> {
  const pubsubTopics = shards.map((shard) => `/waku/2/rs/${clusterId}/${shard}`);
  const clients = new Map<Connection, Client>();
  const seen = new Set<string>();

  // A client may send a burst of requests together with the end of its handshake, before the server
  // accepts streams. By default, more than ten early streams would end the connection.
  const anyBurst = { maxEarlyStreams: Infinity };
  const patientMplex = mplex({ ...anyBurst, disconnectThreshold: Infinity });
  const node = await createLibp2p({
    privateKey: privateKeyFromRaw(fromString(nodeKey, 'hex')),
    addresses: { listen: [`/ip4/127.0.0.1/tcp/${port}/ws`] },
    transports: [webSockets()],
    connectionEncrypters: [noise()],
    streamMuxers: legacy ? [patientMplex] : [yamux(anyBurst), patientMplex],
    // All clients share one address here, as behind nginx, so many connections would look like an
    // attack. For more than 300 clients at once, `maxConnections` has to be raised, too.
    connectionManager: {
      inboundConnectionThreshold: Infinity,
      maxIncomingPendingConnections: 1000,
    },
    services: { identify: identify() },
  });

  const admit = async (connection: Connection): Promise<void> => {
    const stream = await connection.newStream(PROTOCOLS.metadata);
    const channel = lpStream(stream);
    await channel.write(Metadata.encode({ clusterId, shards }));
    const client = Metadata.decode((await channel.read()).subarray());
    await stream.close();
    if (client.clusterId !== clusterId) {
      throw new Error(`cluster ${client.clusterId} is not served, only ${clusterId}`);
    }
  };

  const clientOf = (connection: Connection): Client => {
    const known = clients.get(connection);
    if (known !== undefined) return known;

    const open = async () =>
      lpStream(await connection.newStream(PROTOCOLS.filterPush, { maxOutboundStreams: Infinity }));
    let channel: Promise<LengthPrefixedStream> | undefined;
    const client: Client = {
      admitted: admit(connection),
      contentTopics: new Set(),
      async push(record) {
        if (legacy) {
          const once = await open();
          await once.write(record);
          await once.unwrap().close();
        } else {
          channel ??= open();
          await (await channel).write(record);
        }
      },
    };
    // A request that can't be decoded never awaits `admitted`. If `admitted` fails then, the
    // process must not crash.
    client.admitted.catch(() => {});
    clients.set(connection, client);
    connection.addEventListener('close', () => clients.delete(connection));
    return client;
  };

  const requireServed = (pubsubTopic: string): void => {
    if (!pubsubTopics.includes(pubsubTopic)) {
      throw new Error(`pubsub topic ${pubsubTopic} is not served, only ${pubsubTopics.join(', ')}`);
    }
  };

  const push = (pubsubTopic: string, message: Message): void => {
    const record = FilterPush.encode({ message, pubsubTopic });
    for (const [connection, client] of clients) {
      if (!client.contentTopics.has(message.contentTopic)) continue;
      client.push(record).catch(() => clients.delete(connection));
    }
  };

  const publish = async (pubsubTopic: string, message: Message): Promise<void> => {
    requireServed(pubsubTopic);
    const hash = hashOf(pubsubTopic, message);
    if (seen.has(hash)) return;
    seen.add(hash);
    if ((await onMessage?.(message, pubsubTopic)) !== false) push(pubsubTopic, message);
  };

  /** Answers requests of one protocol. Each request has its own stream. */
  const serve = (
    protocol: string,
    respond: (request: Uint8Array, client: Client) => Promise<Uint8Array>,
  ): Promise<void> =>
    node.handle(
      protocol,
      async (stream, connection) => {
        const channel = lpStream(stream);
        const request = await channel.read();
        await channel.write(await respond(request.subarray(), clientOf(connection)));
        await stream.close();
      },
      { maxInboundStreams: Infinity },
    );

  if (!legacy) {
    await serve(PROTOCOLS.lightPush, (data, client) => {
      const { requestId, pubsubTopic, message } = PushRequest.decode(data);
      return replyTo(requestId, async () => {
        await client.admitted;
        await publish(pubsubTopic, message);
      });
    });
  }

  await serve(PROTOCOLS.lightPushLegacy, async (data, client) => {
    const { requestId, request } = LegacyPush.decode(data);
    const response = await client.admitted
      .then(() => publish(request.pubsubTopic, request.message))
      .then(
        () => ({ isSuccess: true, info: 'OK' }),
        (error: Error) => ({ isSuccess: false, info: error.message }),
      );
    return LegacyPush.encode({ requestId, response });
  });

  await serve(PROTOCOLS.filterSubscribe, (data, client) => {
    const { requestId, action, pubsubTopic, contentTopics } = FilterRequest.decode(data);
    return replyTo(requestId, async () => {
      await client.admitted;
      if (action === FilterAction.subscribe) {
        requireServed(pubsubTopic);
        for (const topic of contentTopics) client.contentTopics.add(topic);
      } else if (action === FilterAction.unsubscribe) {
        for (const topic of contentTopics) client.contentTopics.delete(topic);
      } else if (client.contentTopics.size === 0) {
        throw new Error('there are no subscriptions');
      }
    });
  });

  const [address] = node.getMultiaddrs();
  return {
    address: String(address),
    clients: () => clients.size,
    deliver(contentTopic, payload) {
      const message = { payload, contentTopic, timestamp: 0n, ephemeral: true };
      for (const pubsubTopic of pubsubTopics) push(pubsubTopic, message);
    },
    stop: async () => node.stop(),
  };
}
