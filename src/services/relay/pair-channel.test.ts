import { utf8ToBytes } from '@noble/hashes/utils.js';
import { expect, test, vi } from 'vitest';
import { publishPairChannel } from './pair-channel';
import { decodePairMessage, subscribePairMessage } from './pair-message';
import type { RelayTransport } from './relay-transport';

const MESSAGE = { channelId: 'c1', d1EphPub: 'aa', ciphertext: 'bb' };

/** A relay that delivers each payload to the handler of the same topic. */
function playRelay() {
  const handlers = new Map<string, (payload: Uint8Array) => void>();
  return {
    publish: vi.fn(async (topic, payload) => handlers.get(topic)?.(payload)),
    subscribe(topic, handler) {
      handlers.set(topic, handler);
      return () => void handlers.delete(topic);
    },
  } satisfies Pick<RelayTransport, 'publish' | 'subscribe'>;
}

test('the grant goes out until the code has expired, and reaches the device that waits for it', async () => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockReturnValue();
  const relay = playRelay();
  const received = vi.fn();
  subscribePairMessage(relay, 'c1', received);
  const transport = relay as unknown as RelayTransport;
  await publishPairChannel(transport, async () => true, MESSAGE, 'wallet');
  expect(received).toHaveBeenCalledExactlyOnceWith({ ...MESSAGE, method: 'wallet' });

  relay.publish.mockRejectedValueOnce(new Error('offline'));
  await vi.advanceTimersByTimeAsync(60_000);
  // From here on, the test acts as if the new device had been asleep and missed all messages so
  // far.
  received.mockClear();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(received).toHaveBeenCalled();
  expect(vi.getTimerCount()).toBe(0);
  vi.useRealTimers();
});

test('says why it cannot be sent', async () => {
  const relay = playRelay();
  const transport = relay as unknown as RelayTransport;
  const connected = async () => true;
  await expect(publishPairChannel(null, connected, MESSAGE)).rejects.toThrow('未启动');
  await expect(publishPairChannel(transport, async () => false, MESSAGE)).rejects.toThrow('较慢');
  relay.publish.mockRejectedValueOnce(new Error('offline'));
  vi.spyOn(console, 'warn').mockReturnValue();
  await expect(publishPairChannel(transport, connected, MESSAGE)).rejects.toThrow('较慢');
  expect(relay.publish).toHaveBeenCalledOnce();
});

test.each([
  ['no JSON', '{'],
  ['null', 'null'],
  ['no ciphertext', '{"channelId":"c1","d1EphPub":"aa"}'],
  ['a number for a key', '{"channelId":"c1","d1EphPub":1,"ciphertext":"bb"}'],
  ['another channel', JSON.stringify({ ...MESSAGE, channelId: 'c2' })],
])('passes over %s', async (_, text) => {
  const relay = playRelay();
  const received = vi.fn();
  subscribePairMessage(relay, 'c1', received);
  await relay.publish('/quenda/pair/c1', utf8ToBytes(text));
  expect(received).not.toHaveBeenCalled();
  if (!text.includes('c2')) expect(decodePairMessage(utf8ToBytes(text))).toBeNull();
});
