import { expect, test, vi } from 'vitest';
import { encodePairMessage, pairTopic } from '@/services/relay/pair-message';
import { createPairReceiver, type PairTransport } from './create-pair-receiver';

function createTransport() {
  const topics = new Map<string, (payload: Uint8Array) => void>();
  return {
    topics,
    connect: vi.fn(async () => {}),
    disconnect: vi.fn(async () => {}),
    subscribe(topic: string, handler: (payload: Uint8Array) => void) {
      topics.set(topic, handler);
      return () => void topics.delete(topic);
    },
  };
}

function setUp(shared: PairTransport | null) {
  const temporary = createTransport();
  const sharedTransport = vi.fn(async () => shared);
  vi.spyOn(console, 'log').mockReturnValue();
  const temporaryTransport = () => temporary;
  return { temporary, receiver: createPairReceiver({ sharedTransport, temporaryTransport }) };
}

test('follows the newest code over a connection of its own, which ends with it', async () => {
  const { temporary, receiver } = setUp(null);
  const heard = vi.fn();
  expect(() => receiver.listen('a', heard)).toThrow('未 open');
  await Promise.all([receiver.open(), receiver.open()]);
  expect(temporary.connect).toHaveBeenCalledOnce();

  receiver.listen('a', heard);
  receiver.listen('b', heard);
  expect([...temporary.topics.keys()]).toEqual([pairTopic('b')]);
  const message = { channelId: 'b', d1EphPub: '1', ciphertext: '2' };
  for (const sent of [{ ...message, channelId: 'a' }, message]) {
    temporary.topics.get(pairTopic('b'))?.(encodePairMessage(sent));
  }
  expect(heard.mock.calls).toEqual([[message]]);

  await Promise.all([receiver.close(), receiver.close()]);
  expect(temporary.topics.size).toBe(0);
  expect(temporary.disconnect).toHaveBeenCalledOnce();
  await expect(receiver.open()).rejects.toThrow('已关闭');
});

test('begins to listen as soon as the connection is back', async () => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockReturnValue();
  const { temporary, receiver } = setUp(null);
  temporary.connect.mockRejectedValueOnce(new Error('offline'));
  const opened = receiver.open();
  await vi.advanceTimersByTimeAsync(5000);
  await opened;
  receiver.listen('a', () => {});
  expect(temporary.topics.size).toBe(1);
  vi.useRealTimers();
});

test("leaves the account's connection as it was", async () => {
  const shared = createTransport();
  const { temporary, receiver } = setUp(shared);
  await receiver.open();
  receiver.listen('a', () => {});
  await receiver.close();
  expect(shared.topics.size).toBe(0);
  expect(shared.disconnect).not.toHaveBeenCalled();
  expect(temporary.connect).not.toHaveBeenCalled();
});

test('closed while it opens, it lets go of what it gets', async () => {
  const { temporary, receiver } = setUp(null);
  let connected = () => {};
  temporary.connect.mockReturnValue(new Promise((resolve) => (connected = resolve)));
  const opened = receiver.open();
  await vi.waitFor(() => expect(temporary.connect).toHaveBeenCalled());
  const closed = receiver.close();
  connected();
  await Promise.all([opened, closed]);
  expect(temporary.disconnect).toHaveBeenCalledOnce();
  expect(() => receiver.listen('a', () => {})).toThrow('已关闭');
});
