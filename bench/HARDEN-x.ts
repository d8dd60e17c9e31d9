import '/work/main/scripts/node-variants.ts';
const { startRelay } = await import('/work/main/localnet/relay.ts');
const { RelayNode } = await import('@/platform/relay-node/relay-node');
process.on('uncaughtException', (e) => { console.log('UNCAUGHT', e.stack, (e as any).errors?.[0]?.stack); });
process.on('unhandledRejection', (e: any) => { console.log('UNHANDLED', e.stack); });
await Promise.all(Array.from({ length: 5 }, async () => {
for (let n = 0; n < 60; n++) {
  const relay = await startRelay();
  const node = new RelayNode();
  await node.newNode(JSON.stringify({ clusterID: 1, shards: [0], keepAliveInterval: 0.05 }));
  await node.start();
  await node.connect(relay.address, 5000);
  const peer = relay.address.slice(relay.address.lastIndexOf('/') + 1);
  await node.filterSubscribe(JSON.stringify({ pubsubTopic: '/waku/2/rs/1/0', contentTopics: ['/a/1/b/proto'] }), peer, 5000);
  await relay.stop();
  if (n % 2) node.prepareLightpush(peer);
  await new Promise(r => setTimeout(r, Math.random() * 150));
  await node.stop();
  await new Promise(r => setTimeout(r, 30));
} }));
console.log('done'); process.exit(0);
