import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { WebSocketServer } from 'ws';
import { ready } from '@/platform/primitives/libsodium';
import { RelayNode } from '@/platform/relay-node/relay-node';
import { startRelay } from '../localnet/relay.ts';
import { compare } from './measure.ts';

const PUBSUB = '/waku/2/rs/1/0';
const TOPIC = '/bench/1/latency/proto';
const payload = Buffer.alloc(1024).toString('base64');

await ready;
const relay = await startRelay();
const peer = relay.address.slice(relay.address.lastIndexOf('/') + 1);
const [sender, receiver] = [await connected(), await connected()];
let arrived = (): void => {};
receiver.addListener('onWakuMessage', () => arrived());
const filter = JSON.stringify({ pubsubTopic: PUBSUB, contentTopics: [TOPIC] });
await receiver.filterSubscribe(filter, peer, 5000);

const echo = new WebSocketServer({ host: '127.0.0.1', port: 0 });
echo.on('connection', (socket) => socket.on('message', (data) => socket.send(data)));
await once(echo, 'listening');
const socket = new WebSocket(`ws://127.0.0.1:${(echo.address() as AddressInfo).port}`);
await new Promise((resolve) => socket.addEventListener('open', resolve));

await compare('1 kB from publishing to receiving, against a WebSocket echo', {
  rounds: 200,
  work: () =>
    new Promise<void>((resolve) => {
      arrived = resolve;
      const message = JSON.stringify({ payload, contentTopic: TOPIC, ephemeral: true });
      void sender.lightpushPublish(message, PUBSUB, peer, 5000);
    }),
  yardstick: () =>
    new Promise((resolve) => {
      socket.onmessage = resolve;
      socket.send(payload);
    }),
});

socket.close();
echo.close();
await Promise.all([sender.stop(), receiver.stop()]);
await relay.stop();

async function connected(): Promise<RelayNode> {
  const node = new RelayNode();
  await node.newNode(JSON.stringify({ clusterID: 1, shards: [0], keepAliveInterval: 20 }));
  await node.start();
  await node.connect(relay.address, 5000);
  return node;
}
