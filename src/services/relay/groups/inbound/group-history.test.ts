import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { flushLog, resetAppLog, setLogSink } from '@/diagnostics/app-log';
import { canonicalDid } from '@/lib/did';
import { newGroupId } from '@/services/groups/normal/group-id';
import { groupAddr } from '@/services/relay/addresses';
import { loadCursor } from '@/services/relay/sync/pull-cursors';
import { bytesToB64 } from '@/services/store/bytes';
import { type PullReply, pullMessages } from '@/services/store/stored-messages';
import { dbWrite } from '@/state/db/account-db';
import { createGroupHistory } from './group-history';
import type { Intake } from './intake';

vi.mock('@/services/store/stored-messages', async (original) => ({
  ...(await original<object>()),
  pullMessages: vi.fn(),
}));
vi.mock('@/services/store/store-route', () => ({ resolveStoreForSession: async () => 'store' }));

const session = { did: canonicalDid('c3'.repeat(16)), deviceId: 'dd'.repeat(16) };
const cursorOf = (page: number) => ({
  hlc: 'A'.repeat(14),
  senderDeviceId: 'A'.repeat(22),
  senderSeq: `${page}`,
});

beforeEach(() => {
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
  vi.mocked(pullMessages).mockReset();
});
afterEach(() => {
  vi.useRealTimers();
  resetAppLog();
});

/** Each group has two pages in the store, with one message on each. */
function setUp(groupIds = [newGroupId()]) {
  const read: string[] = [];
  const pages = (groupId: string, page = 0): Partial<PullReply> => ({
    messages: [{ messageId: { senderSeq: `${page + 1}` } }],
    maxPullIndex: cursorOf(page + 1),
    reachedEnd: page > 0 || !groupId,
  });
  vi.mocked(pullMessages).mockImplementation(async (_store, { sessionId, startToPullIndex }) => {
    const isIt = (id: string) => bytesToB64(groupAddr(hexToBytes(id))) === sessionId;
    return pages(groupIds.find(isIt) ?? '', Number(startToPullIndex?.senderSeq ?? 0));
  });
  const account = {
    ...{ session: () => session, deps: () => ({}), sameAccount: vi.fn(() => true) },
    ...{ waitForBlockList: async () => true, visibleFromReady: async () => {} },
  };
  const process = vi.fn(async (groupId: string, seq: number | undefined): Promise<Intake> => {
    read.push(`${groupIds.indexOf(groupId)}:${seq}`);
    return 'done';
  });
  const isStillSaid = vi.fn(async () => true);
  const left = new Set<string>();
  const refreshGroupState = vi.fn(async () => ({ verdict: 'member' }));
  const refreshGroupLook = vi.fn(async () => {});
  const isAllWritten = vi.fn(async () => true);
  const snapshot = vi.fn((): object[] => []);
  const history = createGroupHistory({
    account,
    async repeatLostTexts() {},
    chats: {
      ...{ isAllWritten, snapshot },
      ...{ beginMergeBatch() {}, endMergeBatch() {}, flushMergeBatch() {} },
    },
    chatStore: { waitForLocalAccountData: async () => true },
    groupStore: {
      getMyGroupIds: () => groupIds,
      getMyGroup: (id: string) => (left.has(id) ? undefined : {}),
    },
    normalGroups: { refreshGroupLook, refreshGroupState },
    privacyGroups: { flushPrivacyLeaves: async () => {} },
    keys: { keepPrivacyKeys: async () => {}, recoverMissingGroupKey: async () => {} },
    normal: {
      readerOf: (groupId: string) => ({
        newPage() {},
        prepare: async () => {},
        process: ({ messageId }: { messageId?: { senderSeq: number } }) =>
          process(groupId, messageId?.senderSeq),
        revisit: async () => false,
        isStillSaid,
      }),
    },
  } as never);
  const groupId = groupIds[0] ?? '';
  return {
    ...{ groupId, read, left, account, process, isStillSaid, isAllWritten, snapshot },
    ...{ refreshGroupLook, refreshGroupState },
    ...history,
  };
}

test('each message is read once, and a page that failed comes again', async () => {
  const { groupId, read, process, pullGroup } = setUp();
  process.mockRejectedValueOnce(new Error('offline'));
  await expect(pullGroup(groupId)).rejects.toThrow('offline');
  expect(await pullGroup(groupId)).toBe(true);
  expect(read).toEqual(['0:1', '0:2']);
});

test('a page counts as read when its messages are written', async () => {
  const { groupId, read, pullGroup } = setUp();
  const cursor = () => loadCursor(session.did, bytesToHex(groupAddr(hexToBytes(groupId))));
  let endWriting = () => {};
  const pulling = pullGroup(groupId);
  void dbWrite(() => new Promise<void>((resolve) => (endWriting = resolve)));
  await vi.waitFor(() => expect(read).toEqual(['0:1']));
  await new Promise(setImmediate);
  expect(await cursor()).toBeUndefined();
  endWriting();
  await pulling;
  expect(await cursor()).toEqual(cursorOf(2));
});

test('while the disk is full, a page shows but comes again', async () => {
  const { groupId, read, isAllWritten, pullGroup } = setUp();
  isAllWritten.mockResolvedValue(false);
  await pullGroup(groupId);
  isAllWritten.mockResolvedValue(true);
  await pullGroup(groupId);
  expect(read).toEqual(['0:1', '0:2', '0:1', '0:2']);
});

test.each([
  ['a key is missing', { held: 3 }],
  ['a sender is in doubt', { doubt: { sender: 'b2', word: 'another key' } }],
])('a chat that is deleted while %s stays so', async (_, outcome) => {
  const { groupId, read, process, pullGroup, pullForDeletion } = setUp();
  process.mockResolvedValueOnce(outcome);
  await pullForDeletion(groupId);
  await pullGroup(groupId);
  await pullGroup(groupId);
  expect(read).toEqual(['0:2', '0:3', '0:4']);
});

test('the log tells for which keys texts wait, and when none waits any more', async () => {
  const write = vi.fn();
  setLogSink({ opened: 'folder', write, exportBundle: vi.fn(), clear: vi.fn() }, 'prod');
  const { groupId, process, pullGroup } = setUp();
  process.mockResolvedValueOnce({ held: 3 }).mockResolvedValueOnce('key');
  await pullGroup(groupId);
  await pullGroup(groupId);
  await flushLog();
  const epochs = write.mock.lastCall?.[1].match(/"epochs":\S+?\]/g);
  expect(epochs).toEqual(['"epochs":[3]', '"epochs":[]']);
});

test('a message that was left out comes again if the store has lied, else never', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  const { groupId, read, process, isStillSaid, pullGroup } = setUp();
  const doubt = { sender: 'b2', word: 'another key' };
  process.mockResolvedValueOnce('done').mockResolvedValue({ doubt });
  await pullGroup(groupId);
  await vi.advanceTimersByTimeAsync(3_600_000);
  await pullGroup(groupId);
  expect(process.mock.calls.map(([, seq]) => seq)).toEqual([1, 2, 3]);
  expect(isStillSaid.mock.calls.length).toBeLessThan(10);

  isStillSaid.mockRejectedValueOnce(new Error('offline')).mockResolvedValue(false);
  process.mockReset().mockImplementation(async (_, seq) => {
    read.push(`${seq}`);
    return 'done';
  });
  await vi.advanceTimersByTimeAsync(3_600_000);
  await vi.waitFor(() => expect(read).toEqual(['2']));
});

test('a store that has stood by its word for an hour is asked about it only now and then', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'Date'] });
  const { groupId, process, isStillSaid, pullGroup } = setUp();
  process.mockResolvedValueOnce({ doubt: { sender: 'b2', word: { epoch: 1 } } });
  await pullGroup(groupId);
  await vi.advanceTimersByTimeAsync(3_600_000);
  isStillSaid.mockClear();
  for (let pulls = 0; pulls < 9; pulls += 1) {
    await pullGroup(groupId);
    await vi.advanceTimersByTimeAsync(60_000);
  }
  expect(isStillSaid).toHaveBeenCalledOnce();
});

test('whoever asks during a pull gets what came meanwhile', async () => {
  const { groupId, process, pullGroup } = setUp();
  let second: Promise<boolean> | undefined;
  process.mockImplementationOnce(async () => {
    second = pullGroup(groupId);
    return 'done';
  });
  await pullGroup(groupId);
  const before = vi.mocked(pullMessages).mock.calls.length;
  expect(await second).toBe(true);
  expect(vi.mocked(pullMessages).mock.calls.length).toBeGreaterThan(before);
});

test('somebody else who signs in meanwhile has their own cursor', async () => {
  const { groupId, read, account, process, pullGroup } = setUp();
  process.mockImplementationOnce(async () => {
    account.sameAccount.mockReturnValue(false);
    return 'done';
  });
  await expect(pullGroup(groupId)).rejects.toThrow('cancelled');
  account.sameAccount.mockReturnValue(true);
  await pullGroup(groupId);
  expect(read).toEqual(['0:1', '0:2']);
});

test('a group that was left is not waited for, as its conversation goes before anybody returns', async () => {
  const { groupId, left, process, pullGroup } = setUp();
  let goOn = () => {};
  process.mockImplementationOnce(async () => {
    await new Promise<void>((resolve) => (goOn = resolve));
    return 'done';
  });
  const pulling = pullGroup(groupId);
  await vi.waitFor(() => expect(process).toHaveBeenCalled());
  left.add(groupId);
  expect(await pullGroup(groupId)).toBe(false);
  goOn();
  await expect(pulling).rejects.toThrow('cancelled');
});

test('a group that can not be read holds up no other, and the sync learns of it', async () => {
  const { read, process, pullGroups } = setUp([newGroupId(), newGroupId()]);
  process.mockRejectedValueOnce(new Error('offline'));
  await expect(pullGroups()).rejects.toThrow('offline');
  expect(read).toEqual(['1:1', '1:2']);
});

test('syncs in a row read the members of a group once, unless it tells of a change', async () => {
  const { groupId, snapshot, refreshGroupState, pullGroups } = setUp();
  refreshGroupState.mockResolvedValueOnce({ verdict: 'unknown' });
  for (const _ of [1, 2, 3]) await pullGroups();
  expect(refreshGroupState).toHaveBeenCalledTimes(2);
  snapshot.mockReturnValue([{ groupId, messages: [{ system: true, ts: Date.now() + 1000 }] }]);
  await pullGroups();
  expect(refreshGroupState).toHaveBeenCalledTimes(3);
});

test('a changed group is looked at soon, once for several changes, and not for old ones', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  const { groupId, snapshot, refreshGroupLook, followNews, pullGroups } = setUp();
  await pullGroups();
  for (const age of [60_000, -1000]) {
    expect(refreshGroupLook).not.toHaveBeenCalled();
    snapshot.mockReturnValue([{ groupId, messages: [{ system: true, ts: Date.now() - age }] }]);
    const following = [followNews(groupId), followNews(groupId)];
    await vi.advanceTimersByTimeAsync(15_000);
    await Promise.all(following);
  }
  expect(refreshGroupLook).toHaveBeenCalledOnce();
});

test('the store is asked at once for what a stranger says, but not for each word', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  const { groupId, askStore } = setUp();
  const pulls = () => vi.mocked(pullMessages).mock.calls.length;
  for (let word = 0; word < 10; word += 1) void askStore(groupId);
  await vi.waitFor(() => expect(pulls()).toBe(2));
  await vi.advanceTimersByTimeAsync(2000);
  await vi.waitFor(() => expect(pulls()).toBe(3));
  await vi.advanceTimersByTimeAsync(60_000);
  expect(pulls()).toBe(3);
});

test('the store is asked again when it could not be read, or what a newcomer said would stay away', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  const { groupId, read, askStore } = setUp();
  for (const fault of ['busy', 'busy', 'busy']) {
    vi.mocked(pullMessages).mockRejectedValueOnce(new Error(fault));
  }
  void askStore(groupId);
  await vi.waitFor(async () => {
    await vi.advanceTimersByTimeAsync(2000);
    expect(read).toEqual(['0:1', '0:2']);
  });
});
