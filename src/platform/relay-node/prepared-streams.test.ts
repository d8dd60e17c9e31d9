import type { Stream } from '@libp2p/interface';
import { afterEach, expect, test, vi } from 'vitest';
import { createPreparedStreams } from './prepared-streams';

afterEach(() => void vi.useRealTimers());

function setUp(state: Partial<Stream> = {}) {
  vi.useFakeTimers();
  const usable = { status: 'open', remoteWriteStatus: 'writable', abort: vi.fn() };
  const stream = { ...usable, ...state } as Stream;
  const open = vi.fn(async (_signal: AbortSignal) => stream);
  const { prepare, take } = createPreparedStreams();
  return {
    stream,
    open,
    prepare: () => prepare('relay', 1000, open),
    take: (relay = 'relay', signal = new AbortController().signal) => take(relay, signal),
  };
}

test('a stream serves one request to its relay, however long that takes', async () => {
  const { stream, open, prepare, take } = setUp();
  await Promise.all([prepare(), prepare()]);
  expect(open).toHaveBeenCalledOnce();
  expect([await take('other'), await take(), await take()]).toEqual([undefined, stream, undefined]);
  await vi.runAllTimersAsync();
  expect(stream.abort).not.toHaveBeenCalled();
});

test.each<[string, Partial<Stream>, number]>([
  ['nobody took in time', {}, 1000],
  ['the relay has closed', { remoteWriteStatus: 'closed' }, 0],
  ['broke', { status: 'reset' }, 0],
])('a stream that %s is given up', async (_, state, ms) => {
  const { stream, prepare, take } = setUp(state);
  await prepare();
  await vi.advanceTimersByTimeAsync(ms);
  expect(await take()).toBeUndefined();
  expect(stream.abort).toHaveBeenCalled();
});

test('a stream that never opens holds a request up only for its time', async () => {
  const { open, prepare, take } = setUp();
  open.mockImplementation(
    (signal) => new Promise((_, reject) => signal.addEventListener('abort', reject)),
  );
  const failed = expect(prepare()).rejects.toBeDefined();
  const request = new AbortController();
  const taken = take('relay', request.signal);
  request.abort();
  expect(await taken).toBeUndefined();
  await failed;
});
