import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { CodedError } from '@/lib/errors';
import { aDeviceSession } from '@/services/e2ee/device-session-fixture';
import { createEpochCatchUp } from './epoch-catch-up';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

const BEN = `did:zq:${'b'.repeat(32)}`;

function setUp() {
  let current = aDeviceSession();
  const network = { isOffline: false };
  const epochs = createEpochCatchUp({
    account: { sameAccount: (session) => session === current },
    isPhoneOffline: () => network.isOffline,
  });
  const sent: string[] = [];
  const removal = { read: async () => 2, isReached: async () => false, askForKey() {} };
  const write = (text: string) => {
    const send = async () => {
      await epochs.catchUp(current, 'walks', removal);
      sent.push(text);
    };
    return send().catch(() => {});
  };
  const signIn = (did: string) => {
    current = aDeviceSession(did);
  };
  return { epochs, sent, write, signIn, removal, network };
}

test('a text that waits for a key is not overtaken by a later one', async () => {
  const { epochs, sent, write } = setUp();
  void write('first');
  await vi.advanceTimersByTimeAsync(1000);
  epochs.forgetLooks();
  void write('second');
  await vi.advanceTimersByTimeAsync(1000);
  expect(sent).toEqual([]);
  await vi.advanceTimersByTimeAsync(20_000);
  expect(sent).toEqual(['first', 'second']);
});

test('a text that waits for a key never goes out in the name of the next identity', async () => {
  const { sent, write, signIn } = setUp();
  void write('by ann');
  await vi.advanceTimersByTimeAsync(1000);
  signIn(BEN);
  await vi.advanceTimersByTimeAsync(20_000);
  expect(sent).toEqual([]);
});

test('whoever was removed unheard sends nothing until they are let in again', async () => {
  const { sent, write, removal } = setUp();
  removal.read = async () => Promise.reject(new CodedError('ERR_NOT_MEMBER'));
  await write('removed');
  removal.read = async () => 2;
  removal.isReached = async () => true;
  await write('back');
  expect(sent).toEqual(['back']);
});

test('after an answer that names a newer epoch, the next text looks afresh', async () => {
  const { epochs, write, removal } = setUp();
  removal.isReached = async () => true;
  const read = vi.spyOn(removal, 'read');
  for (const text of ['one', 'two']) await write(text);
  epochs.noteEpoch('walks', 2);
  await write('three');
  expect(read).toHaveBeenCalledOnce();
  epochs.noteEpoch('walks', 3);
  await write('four');
  expect(read).toHaveBeenCalledTimes(2);
});

test.each([
  { where: 'without a network', isOffline: true, goesOut: [] },
  { where: 'while only the store is away', isOffline: false, goesOut: ['later'] },
])('$where, a text goes out: $goesOut', async ({ isOffline, goesOut }) => {
  const { epochs, sent, write, removal, network } = setUp();
  removal.isReached = async () => true;
  await write('before');
  if (!isOffline) epochs.forgetLooks();
  network.isOffline = isOffline;
  removal.read = async () => Promise.reject(new CodedError('ERR_NETWORK'));
  await write('later');
  expect(sent).toEqual(['before', ...goesOut]);
});
