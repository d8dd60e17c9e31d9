import { expect } from 'vitest';
import { loadWakuNative } from '@/platform/waku-native';
import { createOpenLine } from '@/services/relay/open-line';
import { test } from './kit.ts';

test('two phones and a program hear each other over the relay', async ({ network, openPhone }) => {
  const [ada, bob] = await Promise.all([openPhone('ada'), openPhone('bob')]);
  const { RELAYS, WAKU_CLUSTER_ID, WAKU_SHARD } = network.config;
  const program = createOpenLine({
    loadNode: loadWakuNative,
    relays: () => RELAYS.flatMap(({ wakuMultiaddrs }) => wakuMultiaddrs),
    clusterId: () => WAKU_CLUSTER_ID,
    shard: () => WAKU_SHARD,
  });
  const open = new AbortController();
  const closed = program.run(open.signal);
  await Promise.all([
    ada.see('中继已连接'),
    bob.see('中继已连接'),
    expect.poll(() => program.get().state).toBe('connected'),
  ]);

  await ada.write('消息', '你好，Bob 👋');
  await ada.press('发送');
  await bob.see('你好，Bob 👋');
  await bob.write('消息', 'Hello Ada');
  await bob.press('发送');
  await program.say('Hello from Node');

  for (const phone of [ada, bob]) {
    for (const text of ['你好，Bob 👋', 'Hello Ada', 'Hello from Node']) await phone.see(text);
  }
  const heard = () => program.get().messages.map(({ text }) => text);
  await expect.poll(heard).toEqual(['你好，Bob 👋', 'Hello Ada', 'Hello from Node']);

  open.abort();
  await closed;
});
