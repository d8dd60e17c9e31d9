import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { canonicalDid, type Did } from '@/lib/did';
import { CodedError } from '@/lib/errors';
import { aDeviceSession } from '@/services/e2ee/device-session-fixture';
import type { MemberStatus } from '@/services/groups/requests/group-types';
import { noteStoreEpoch } from '@/services/groups/requests/known-epochs';
import { noteNetStep } from '@/services/relay/lifecycle/net-phase';
import { createEpochCatchUp } from './epoch-catch-up';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

const BEN = canonicalDid('b'.repeat(32));

function setUp() {
  let current = aDeviceSession();
  const nameEpoch = (epoch: number) => noteStoreEpoch('walks', epoch);
  nameEpoch(0);
  noteNetStep('phone', 'ok');
  const epochs = createEpochCatchUp({ sameAccount: (session) => session === current });
  const sent: string[] = [];
  const removal = {
    async read() {
      nameEpoch(2);
    },
    readMembers: async (): Promise<{ status: MemberStatus }[]> => [{ status: 'removed' }],
    isReached: async (epoch: number) => epoch < 2,
    askForKey() {},
    noteMiss: vi.fn(),
  };
  const write = (text: string) => {
    const send = async () => {
      await epochs.catchUp(current, 'walks', removal);
      sent.push(text);
    };
    return send().catch(() => {});
  };
  const signIn = (did: Did) => {
    current = aDeviceSession(did);
  };
  return { epochs, sent, write, signIn, removal, nameEpoch };
}

test('a text that waits for a key is not overtaken by a later one', async () => {
  const { epochs, sent, write, removal } = setUp();
  void write('first');
  await vi.advanceTimersByTimeAsync(1000);
  epochs.forgetLooks();
  void write('second');
  await vi.advanceTimersByTimeAsync(1000);
  expect(sent).toEqual([]);
  removal.isReached = async () => true;
  await vi.advanceTimersByTimeAsync(1000);
  expect(sent).toEqual(['first', 'second']);
});

test('nothing goes out with the key that a removed member has, unless the removal was invented', async () => {
  const { sent, write, removal, nameEpoch } = setUp();
  void write('first');
  await vi.advanceTimersByTimeAsync(20_000);
  removal.read = async () => Promise.reject(new CodedError('ERR_NETWORK'));
  await write('while the store is silent');
  expect([sent, removal.noteMiss.mock.calls]).toEqual([[], [[2], [2]]]);

  nameEpoch(1);
  removal.read = async () => {};
  await write('all in error');
  expect(sent).toEqual(['all in error']);
});

test('after a connection loss, texts wait again for the key that the sync brings', async () => {
  const { epochs, sent, write, removal } = setUp();
  void write('before');
  await vi.advanceTimersByTimeAsync(20_000);
  epochs.forgetLooks();
  void write('after');
  await vi.advanceTimersByTimeAsync(1000);
  removal.isReached = async () => true;
  await vi.advanceTimersByTimeAsync(1000);
  expect(sent).toEqual(['after']);
});

test('an epoch without a key keeps nobody silent if nobody was removed', async () => {
  const { sent, write, removal } = setUp();
  removal.readMembers = async () => [{ status: 'active' }, { status: 'left' }];
  void write('welcome back');
  await vi.advanceTimersByTimeAsync(14_000);
  expect(sent).toEqual([]);
  await vi.advanceTimersByTimeAsync(2000);
  expect(sent).toEqual(['welcome back']);
});

test('a text that waits for a key never goes out in the name of the next identity', async () => {
  const { sent, write, signIn, removal } = setUp();
  void write('by ann');
  await vi.advanceTimersByTimeAsync(1000);
  signIn(BEN);
  removal.isReached = async () => true;
  await vi.advanceTimersByTimeAsync(20_000);
  expect(sent).toEqual([]);
});

test('whoever was removed unheard sends nothing until they are let in again', async () => {
  const { sent, write, removal } = setUp();
  removal.read = async () => Promise.reject(new CodedError('ERR_NOT_MEMBER'));
  await write('removed');
  removal.read = async () => {};
  removal.isReached = async () => true;
  await write('back');
  expect(sent).toEqual(['back']);
});

test('once the store has named a newer epoch, the next text looks afresh', async () => {
  const { write, removal, nameEpoch } = setUp();
  removal.isReached = async () => true;
  const read = vi.spyOn(removal, 'read');
  for (const text of ['one', 'two']) await write(text);
  nameEpoch(2);
  await write('three');
  expect(read).toHaveBeenCalledOnce();
  nameEpoch(3);
  await write('four');
  expect(read).toHaveBeenCalledTimes(2);
});

test.each([
  { where: 'without a network', isOffline: true, goesOut: [] },
  { where: 'while only the store is away', isOffline: false, goesOut: ['later'] },
])('$where, a text goes out: $goesOut', async ({ isOffline, goesOut }) => {
  const { epochs, sent, write, removal } = setUp();
  removal.isReached = async () => true;
  await write('before');
  if (!isOffline) epochs.forgetLooks();
  noteNetStep('phone', isOffline ? 'fail' : 'ok');
  removal.read = async () => Promise.reject(new CodedError('ERR_NETWORK'));
  await write('later');
  expect(sent).toEqual(['before', ...goesOut]);
});
