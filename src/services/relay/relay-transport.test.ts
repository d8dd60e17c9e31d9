import { expect, onTestFinished, test, vi } from 'vitest';
import { configureBuild } from '@/core/build-config';
import { pause } from '@/lib/wait';
import { createWakuTransport } from '@/platform/waku/create-waku-transport';
import { loadWakuNative } from '@/platform/waku/waku-native';
import { deriveWakuNodeKey } from '@/platform/waku/waku-node-key';
import { startLocalNetwork } from '../../../localnet/network';
import { type Relay, type RelayOptions, startRelay } from '../../../localnet/relay';
import type { RelayTransport } from './relay-transport';

const TOPIC = '/im/1/0x00/proto';

const relay = async (options?: RelayOptions) => {
  const started = await startRelay(options);
  onTestFinished(() => started.stop());
  return started;
};

const peerOf = ({ address }: Relay) => address.split('/p2p/')[1] ?? '';
const text = (payload: Uint8Array) => Buffer.from(payload).toString();
const pauseBriefly = (ms: number) => pause(ms / 5);

/**
 * Listens to a topic. Resolves when the relay has accepted the subscription, because messages
 * published before that are lost.
 */
async function listenOn(transport: RelayTransport, received: string[]): Promise<void> {
  const confirmed = vi.fn();
  transport.onRealtimeRecovered?.(confirmed);
  transport.subscribe(TOPIC, (payload) => received.push(text(payload)));
  await expect.poll(() => confirmed).toHaveBeenCalled();
}

/** Creates a transport that can open real connections to these relays. */
function setUp(relays: Relay[], { preferred = '' } = {}) {
  const dials: Promise<string>[] = [];
  const ports = {
    loadNode: vi.fn(async () => {
      const node = await loadWakuNative();
      const connect = node.connect.bind(node);
      node.connect = (address, timeoutMs) => {
        const dial = connect(address, timeoutMs);
        dials.push(dial);
        return dial;
      };
      return node;
    }),
    network: () => ({ clusterId: 1, shard: 0, shards: [0] }),
    nodeKey: async () => {
      throw new Error('locked');
    },
    relays: async () => relays.map(({ address }) => ({ wakuMultiaddrs: [address] })),
    relaySelector: { preferredPeerId: () => preferred, reportFailure: vi.fn() },
    refusedForGood: (error: unknown) =>
      String(error).includes('ERR_CALL_NOT_ALLOWED') ? 'call-not-allowed' : undefined,
    trace: vi.fn(),
    logCall: vi.fn(),
    logNoise: vi.fn(),
    pause: vi.fn(pauseBriefly),
  };
  const transport = createWakuTransport(ports);
  onTestFinished(() => transport.disconnect());
  const received: string[] = [];
  const listen = () => listenOn(transport, received);
  const say = (words: string) => transport.publish(TOPIC, Buffer.from(words));
  /**
   * Waits until the transport has tried to reach all relays. `connect` already ends with the first
   * that answers.
   */
  const allDialled = () => Promise.all(dials);
  return { ...ports, transport, received, listen, say, allDialled };
}

test('what one publishes reaches everybody who listens, until they stop', async () => {
  const local = await relay();
  const [ann, bob] = [setUp([local]), setUp([local])];
  await expect(ann.say('too early')).rejects.toThrow('waku: 未连接');
  await Promise.all([ann.transport.connect(), ann.transport.connect(), bob.transport.connect()]);
  expect(ann.loadNode).toHaveBeenCalledOnce();

  const recovered = vi.fn();
  bob.transport.onRealtimeRecovered(recovered);
  const stop = bob.transport.subscribe(TOPIC, (payload) => bob.received.push(text(payload)));
  bob.transport.subscribe('/im/1/0x01/proto', () => {});
  await expect.poll(() => recovered.mock.calls.length).toBe(2);
  await ann.say('one');
  await ann.say('two');
  await expect.poll(() => bob.received).toEqual(['one', 'two']);

  stop();
  stop();
  const next = bob.transport.subscribe('/im/1/0x02/proto', () => bob.received.push('other topic'));
  await expect.poll(() => recovered.mock.calls.length).toBe(3);
  await ann.say('three');
  await ann.transport.publish('/im/1/0x02/proto', Buffer.from('x'));
  await expect.poll(() => bob.received).toEqual(['one', 'two', 'other topic']);

  await bob.transport.disconnect();
  next();
  expect(bob.transport.state).toBe('closed');
  await bob.transport.connect();
  expect(bob.transport.state).toBe('connected');
});

test('a relay that lists a useless address first is reached, and has not failed', async () => {
  const local = await relay();
  const useless = { ...local, address: `/ip4/127.0.0.1/tcp/60000/p2p/${peerOf(local)}` };
  const { transport, allDialled, relaySelector } = setUp([useless, local]);
  await transport.connect();
  await allDialled();
  await pause(0);
  expect(relaySelector.reportFailure).not.toHaveBeenCalled();
});

test('a relay that restarts in the middle of a burst loses nothing', async () => {
  const taken = new Set<string>();
  const onMessage = ({ payload }: { payload: Uint8Array }) => void taken.add(text(payload));
  const before = await startRelay({ onMessage });
  const port = Number(before.address.split('/')[4]);
  const { transport, received, listen, say, ...ports } = setUp([before]);
  const health: boolean[] = [];
  const recovered = vi.fn();
  transport.onFilterHealth((isHealthy) => health.push(isHealthy));
  await transport.connect();
  transport.onRealtimeRecovered(recovered);
  await listen();
  expect(recovered).toHaveBeenCalledOnce();

  await say('0');
  const restarted = before.stop().then(() => relay({ port, onMessage }));
  // Makes the transport wait for the relay's restart before each new attempt. Otherwise a slow
  // restart would use up all attempts.
  ports.pause.mockImplementation((ms) => restarted.then(() => pauseBriefly(ms)));
  const burst = Array.from({ length: 20 }, (_, index) => say(`${index + 1}`));
  await Promise.all([restarted, ...burst]);
  expect(taken.size).toBe(21);

  await expect.poll(() => health).toEqual([true, false, true]);
  expect(recovered.mock.calls.length).toBeGreaterThan(1);
  await say('after');
  await expect.poll(() => received).toContain('after');
});

test('moves to the next relay, with everything that it is subscribed to', async () => {
  const [first, second] = [await startRelay(), await relay({ nodeKey: '02'.repeat(32) })];
  const { transport, received, listen, say, logCall, relaySelector, ...ports } = setUp(
    [first, second],
    { preferred: peerOf(first) },
  );
  await transport.connect();
  await ports.allDialled();
  await listen();
  await say('one');
  await expect.poll(() => received).toEqual(['one']);

  const moved = new Promise<void>((resolve) => transport.onRealtimeRecovered(resolve));
  ports.pause.mockReturnValue(moved);
  await first.stop();
  await say('two');
  await expect.poll(() => received).toEqual(['one', 'two']);
  expect(relaySelector.reportFailure).toHaveBeenCalledWith(peerOf(first));
  expect(logCall).toHaveBeenCalledWith('waku relay failover', expect.anything());
});

test.each([1, 2])('a relay that was away at first takes over from %s that go', async (count) => {
  const away = await startRelay();
  const port = Number(away.address.split('/')[4]);
  await away.stop();
  const keys = ['02', '03'].slice(0, count).map((byte) => byte.repeat(32));
  const others = await Promise.all(keys.map((nodeKey) => startRelay({ nodeKey })));
  const { transport, received, listen, say, allDialled } = setUp([...others, away]);
  await transport.connect();
  await allDialled();
  await listen();

  await relay({ port });
  await Promise.all(others.map((other) => other.stop()));
  const heard = () =>
    say('two').then(
      () => received,
      () => [],
    );
  await expect.poll(heard).toContain('two');
});

test('what a relay refuses for good is tried once, anything else four times', async () => {
  const refusal = vi.fn();
  const { transport, say, trace } = setUp([await relay({ onMessage: refusal })]);
  await transport.connect();
  for (const [reason, tries] of [
    ['ERR_CALL_NOT_ALLOWED', 1],
    ['ERR_RATE_LIMITED', 4],
  ] as const) {
    refusal.mockReset().mockRejectedValue(new Error(reason));
    await expect(say(reason)).rejects.toThrow(reason);
    expect(refusal).toHaveBeenCalledTimes(tries);
    const outcome = { tries, ok: false, err: expect.stringContaining(reason) };
    expect(trace).toHaveBeenLastCalledWith('net.publish', expect.objectContaining(outcome));
  }
});

test('connecting ends when no relay answers, or when a disconnect comes between', async () => {
  const { transport } = setUp([]);
  await expect(transport.connect()).rejects.toThrow(/^waku: 所有 relay 地址都拨不通 —— $/);
  expect(transport.state).toBe('closed');

  const { transport: hasty } = setUp([await relay()]);
  const first = hasty.connect();
  void hasty.disconnect();
  const second = hasty.connect();
  await expect(first).rejects.toThrow('superseded');
  await second;
  expect(hasty.state).toBe('connected');
});

test('a subscription lost in the background is left until somebody looks', async () => {
  const before = await startRelay();
  const port = Number(before.address.split('/')[4]);
  const { transport, received, listen, say, logNoise } = setUp([before]);
  const health: boolean[] = [];
  transport.onFilterHealth((isHealthy) => health.push(isHealthy));
  transport.setRealtimeNeeded(() => false);
  await transport.connect();
  await listen();
  await say('one');
  await expect.poll(() => received).toEqual(['one']);
  await transport.refreshIfLost('nothing lost');

  await before.stop();
  await expect
    .poll(() => logNoise.mock.calls)
    .toContainEqual(['filter-native', 'warn', expect.anything(), expect.anything()]);
  await relay({ port });
  expect(health).toEqual([true]);
  await transport.refreshIfLost('foreground');
  await say('two');
  await expect.poll(() => received).toEqual(['one', 'two']);
});

test('a device hears itself unless its relay is silent, or has lost its neighbours', async () => {
  const hears = async (relays: Relay[], withinMs?: number) => {
    const { transport, allDialled } = setUp(relays);
    await transport.connect();
    await allDialled();
    return transport.hearsItself('/im/1/0x03/proto', withinMs);
  };
  const [honest, silent] = [await relay(), await relay({ onMessage: () => false })];
  expect(await hears([honest])).toBe(true);
  expect(await hears([silent], 500)).toBe(false);
  // The local relays don't know each other.
  expect(await hears([honest, await relay({ nodeKey: '02'.repeat(32) })], 500)).toBe(false);
});

test('an installation finds the relay of its build, under the same name each time', async () => {
  const network = await startLocalNetwork();
  onTestFinished(() => network.stop());
  configureBuild(network.config);
  const { createNativeWakuTransport } = await import('@/platform/waku');
  const received: string[] = [];
  for (const words of ['one', 'two']) {
    const transport = createNativeWakuTransport();
    await transport.connect();
    await listenOn(transport, received);
    await transport.publish(TOPIC, Buffer.from(words));
    await expect.poll(() => received).toContain(words);
    await transport.disconnect();
  }
  const installation = '000102030405060708090a0b0c0d0e0f';
  expect(deriveWakuNodeKey(installation)).toBe(
    '8c919378ce52db5b1175cfbc909131d8da262b2cf1c6fc65ad74096bab1611da',
  );
});
