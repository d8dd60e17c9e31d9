import { once } from 'node:events';
import { type AddressInfo, connect, createServer, type Socket } from 'node:net';
import { AbstractStreamMuxer } from '@libp2p/utils';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { type RelayEvents, RelayNode } from '@/platform/relay-node/relay-node';
import { Reply } from '@/platform/relay-node/relay-wire';
import { WAIT_MS } from '../test/patience.ts';
import { type Relay, type RelayOptions, startRelay } from './relay.ts';

const PUBSUB = '/waku/2/rs/1/0';
const TOPIC = '/im/1/0x00112233445566778899aabbccddeeff/proto';

const running: { stop(): Promise<unknown> }[] = [];

afterEach(async () => {
  for (const part of running.splice(0).reverse()) await part.stop();
});

async function relay(options?: RelayOptions): Promise<Relay> {
  const started = await startRelay(options);
  running.push(started);
  return started;
}

const base64 = (text: string): string => Buffer.from(text).toString('base64');
const peerOf = (address: string): string => address.slice(address.lastIndexOf('/') + 1);

/**
 * Connects a client to a relay. `received` collects the messages that reach it, and `health` its
 * reports on whether its subscriptions work.
 */
async function client({ address }: Relay, config = {}) {
  const node = new RelayNode();
  running.push(node);
  const received: string[] = [];
  const health: RelayEvents['filter_health'][] = [];
  node.addListener('onWakuMessage', ({ json }) => {
    const { type, event } = JSON.parse(json);
    if (type === 'message')
      received.push(Buffer.from(event.wakuMessage.payload, 'base64').toString());
    else health.push(event);
  });

  const peer = peerOf(address);
  const settings = { clusterID: 1, shards: [0], relay: false, keepAliveInterval: 20, ...config };
  expect(JSON.parse(await node.newNode(JSON.stringify(settings)))).toEqual({});
  expect(JSON.parse(await node.start())).toEqual({});
  expect(JSON.parse(await node.connect(address, WAIT_MS))).toEqual({});

  const filter = (topic: string) => JSON.stringify({ pubsubTopic: PUBSUB, contentTopics: [topic] });
  return {
    node,
    received,
    health,
    publish: async (text: string, pubsubTopic = PUBSUB, contentTopic = TOPIC) => {
      const message = { payload: base64(text), contentTopic, ephemeral: true };
      const answer = await node.lightpushPublish(
        JSON.stringify(message),
        pubsubTopic,
        peer,
        WAIT_MS,
      );
      return JSON.parse(answer);
    },
    subscribe: async (topic = TOPIC) =>
      JSON.parse(await node.filterSubscribe(filter(topic), peer, WAIT_MS)),
    unsubscribe: async (topic = TOPIC) =>
      JSON.parse(await node.filterUnsubscribe(filter(topic), peer, WAIT_MS)),
  };
}

describe.each([
  ['a relay', { legacy: false }],
  ['an older relay', { legacy: true }],
])('over %s', (_name, options) => {
  it('two clients exchange messages', async () => {
    const hub = await relay(options);
    const [ann, ben] = [await client(hub), await client(hub)];
    expect(await ann.subscribe()).toEqual({
      result: { subscriptions: [{ pubsubTopic: PUBSUB, contentTopics: [TOPIC] }] },
    });
    await ben.subscribe();

    expect(await ann.publish('hello')).toEqual({});
    await vi.waitFor(() => expect(ben.received).toEqual(['hello']));
    expect(await ben.publish('hello')).toEqual({});
    // The sender receives its own messages, and the same payload twice counts as two messages.
    await vi.waitFor(() => expect(ann.received).toEqual(['hello', 'hello']));
  });

  it('messages arrive with a prepared stream and after it', async () => {
    const hub = await relay(options);
    const ann = await client(hub);
    await ann.subscribe();
    expect(await ann.node.lightpushPrepare(peerOf(hub.address), WAIT_MS)).toBe('{}');
    expect([await ann.publish('first'), await ann.publish('second')]).toEqual([{}, {}]);
    await vi.waitFor(() => expect(ann.received).toEqual(['first', 'second']));
  });

  it('a connection that takes no more streams is replaced, though its socket stays open', async () => {
    const ann = await client(await relay(options), { keepAliveInterval: 3600 });
    const opening = vi.spyOn(AbstractStreamMuxer.prototype, 'createStream');
    await ann.subscribe();
    const muxers = [...opening.mock.contexts] as AbstractStreamMuxer[];
    opening.mockRestore();
    for (const muxer of muxers) muxer.abort(new Error('too many early streams'));

    expect(await Promise.all([ann.publish('one'), ann.publish('two')])).toEqual([{}, {}]);
    // Only the first report counts, because a slow machine may have reported the new connection by
    // now.
    expect(ann.health[0]).toEqual({ healthy: false, error: 'connection to the relay was lost' });
  });

  it('a burst of messages arrives whole', async () => {
    const hub = await relay(options);
    const [ann, ben] = [await client(hub), await client(hub)];
    await ben.subscribe();
    const sent = Array.from({ length: 100 }, (_, i) => `message ${i >> 3}`);
    const answers = await Promise.all(sent.map((text) => ann.publish(text)));
    expect(answers.filter(({ error }) => error)).toEqual([]);
    await vi.waitFor(() => expect(ben.received.toSorted()).toEqual(sent.toSorted()));
  });
});

it('many clients share one relay', async () => {
  const hub = await relay();
  const [ann, ...others] = await Promise.all(Array.from({ length: 20 }, () => client(hub)));
  await Promise.all(others.map((other) => other.subscribe()));
  await ann?.publish('to all');
  await vi.waitFor(() => {
    for (const other of others) expect(other.received).toEqual(['to all']);
  });
});

it('hears only the topics it is subscribed to', async () => {
  const hub = await relay();
  const ann = await client(hub);
  await ann.subscribe('/im/1/a/proto');
  await ann.subscribe('/im/1/b/proto');
  await ann.unsubscribe('/im/1/a/proto');
  await ann.publish('a', PUBSUB, '/im/1/a/proto');
  await ann.publish('b', PUBSUB, '/im/1/b/proto');
  await vi.waitFor(() => expect(ann.received).toEqual(['b']));
  hub.deliver('/im/1/b/proto', Buffer.from('from nobody'));
  await vi.waitFor(() => expect(ann.received).toEqual(['b', 'from nobody']));
});

it('reports a lost relay and resubscribes when it is back', async () => {
  const hub = await startRelay();
  const port = Number(hub.address.split('/')[4]);
  const ann = await client(hub, { keepAliveInterval: 0.2 });
  await ann.subscribe();
  await vi.waitFor(() => expect(ann.health).toContainEqual({ healthy: true, error: '' }));

  await hub.stop();
  await vi.waitFor(() =>
    expect(ann.health.at(-1)).toMatchObject({ healthy: false, error: expect.stringMatching(/./) }),
  );
  expect(await ann.subscribe()).toHaveProperty('error');

  await relay({ port });
  await vi.waitFor(() =>
    expect(ann.health.at(-1)).toMatchObject({ error: expect.stringContaining('no subscriptions') }),
  );
  expect(await ann.subscribe()).toHaveProperty('result.subscriptions');
  await ann.publish('back again');
  await vi.waitFor(() => expect(ann.received).toEqual(['back again']));
});

it('finds out that a connection is dead, which nothing says after a change of the network', async () => {
  const hub = await relay();
  const port = Number(hub.address.split('/')[4]);
  const sockets: Socket[] = [];
  const network = createServer((socket) => {
    const onward = connect(port, '127.0.0.1');
    socket.pipe(onward).pipe(socket);
    sockets.push(socket, onward);
  }).listen(0, '127.0.0.1');
  await once(network, 'listening');
  const address = hub.address.replace(`${port}`, `${(network.address() as AddressInfo).port}`);
  const ann = await client({ ...hub, address }, { keepAliveInterval: 3600 });
  await ann.subscribe();
  expect(await ann.node.checkNow(WAIT_MS)).toBe('{}');
  expect(ann.health).toEqual([]);

  for (const socket of sockets) socket.unpipe().pause();
  const sent = ann.publish('on its way');
  expect(JSON.parse(await ann.node.checkNow(100))).toHaveProperty('error');
  expect(await sent).toHaveProperty('error');
  expect(ann.health[0]).toEqual({ healthy: false, error: 'connection to the relay was lost' });
  expect(await ann.publish('again')).toEqual({});
  for (const socket of sockets) socket.destroy();
  network.close();
});

it.each([429, 503])('a relay that says %s has not lost the subscriptions', async (statusCode) => {
  const ann = await client(await relay());
  await ann.subscribe();
  const refusal = { requestId: '1', statusCode, statusDesc: 'too many requests' };
  vi.spyOn(Reply, 'decode').mockReturnValueOnce(refusal);
  expect(await ann.node.checkNow(WAIT_MS)).toBe('{}');
});

it('tells why a relay refuses', async () => {
  const hub = await relay({
    onMessage({ contentTopic }) {
      if (contentTopic.includes('blocked')) throw new Error('ERR_CALL_NOT_ALLOWED');
    },
  });
  const ann = await client(hub);
  expect((await ann.publish('x', '/waku/2/rs/1/9')).error).toContain(
    '/waku/2/rs/1/9 is not served',
  );
  expect((await ann.publish('x', PUBSUB, '/im/1/blocked/proto')).error).toContain(
    'ERR_CALL_NOT_ALLOWED',
  );

  const stranger = await client(hub, { clusterID: 7 });
  expect((await stranger.subscribe()).error).toContain('cluster 7 is not served');
});

it('answers instead of rejecting when it cannot do what is asked', async () => {
  const node = new RelayNode();
  expect(JSON.parse(await node.peerId())).toEqual({ error: 'there is no relay node' });
  const hub = await relay();
  const ann = await client(hub);
  const elsewhere = await ann.node.filterSubscribe('{"contentTopics":[]}', 'nobody', WAIT_MS);
  expect(JSON.parse(elsewhere).error).toContain('"nobody" was never connected');
  expect(JSON.parse(await ann.node.connect('/ip4/127.0.0.1/tcp/1/ws', WAIT_MS))).toEqual({
    error: 'connection failed',
  });

  const silent = createServer().listen(0, '127.0.0.1');
  const givenUp = new Promise((resolve) => {
    silent.once('connection', (socket) => {
      socket
        .on('error', () => {})
        .on('close', resolve)
        .resume();
    });
  });
  await once(silent, 'listening');
  const address = `/ip4/127.0.0.1/tcp/${(silent.address() as AddressInfo).port}/ws`;
  expect(JSON.parse(await ann.node.connect(address, 100))).toEqual({
    error: 'relay did not answer within 100 ms',
  });
  // The client must close the connection on which nobody answered. Until then, a browser opens no
  // other one to the same address.
  await givenUp;
  silent.close();
});

it('reaches a relay although another of its addresses stays silent', async () => {
  const { node } = await client(await relay({ nodeKey: '02'.repeat(32) }));
  const { address } = await relay();
  const silent = createServer().listen(0, '127.0.0.1');
  const asked = once(silent, 'connection');
  await once(silent, 'listening');
  const { port } = silent.address() as AddressInfo;
  const useless = `/ip4/127.0.0.1/tcp/${port}/ws/p2p/${peerOf(address)}`;
  const inVain = node.connect(useless, WAIT_MS);
  await asked;
  expect(await node.connect(address, WAIT_MS)).toBe('{}');
  await node.stop();
  await inVain;
  silent.close();
});

it('keeps one connection to a relay with two addresses, and finds it again there', async () => {
  const hub = await relay();
  const port = Number(hub.address.split('/')[4]);
  const ann = await client(hub);
  const other = createServer((socket) => {
    socket.pipe(connect(port, '127.0.0.1')).pipe(socket);
  }).listen(0, '127.0.0.1');
  const isLeft = new Promise((resolve) => {
    other.once('connection', (socket) => socket.once('close', resolve));
  });
  await once(other, 'listening');
  const second = hub.address.replace(`${port}`, `${(other.address() as AddressInfo).port}`);
  expect(await ann.node.connect(second, WAIT_MS)).toBe('{}');
  await isLeft;
  other.close();
  await hub.stop();
  await relay({ port });
  await expect.poll(() => ann.publish('hello')).toEqual({});
});

it('stays connected though the address is also listed with an outdated peer id', async () => {
  const hub = await relay();
  const ann = await client(hub);
  await ann.subscribe();
  const [place] = hub.address.split('/p2p/');
  expect(await ann.node.connect(`${place}/p2p/nobody`, WAIT_MS)).toContain('another relay');
  hub.deliver(TOPIC, Buffer.from('hello'));
  await vi.waitFor(() => expect(ann.received).toEqual(['hello']));
});

it('stops a node that is still starting', async () => {
  const node = new RelayNode();
  await node.newNode(JSON.stringify({ clusterID: 1, shards: [0], keepAliveInterval: 20 }));
  const [started, stopped] = await Promise.all([node.start(), node.stop()]);
  expect([started, stopped, await node.peerId()].map((answer) => JSON.parse(answer))).toEqual([
    {},
    {},
    { error: 'there is no relay node' },
  ]);
});

it('keeps its peer id with its node key', async () => {
  const hub = await relay();
  const nodeKey = '8c919378ce52db5b1175cfbc909131d8da262b2cf1c6fc65ad74096bab1611da';
  const ids = [];
  for (const config of [{ nodeKey }, { nodeKey }, {}]) {
    const { node } = await client(hub, config);
    ids.push(JSON.parse(await node.peerId()).result);
    await node.stop();
  }
  expect(ids[0]).toBe(ids[1]);
  expect(ids[0]).not.toBe(ids[2]);
});
