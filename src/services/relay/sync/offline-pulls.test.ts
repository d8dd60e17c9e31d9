import { hexToBytes } from '@noble/hashes/utils.js';
import { beforeEach, expect, test, vi } from 'vitest';
import { canonicalDid, type Did } from '@/lib/did';
import { nextTurn } from '@/platform/next-turn';
import { aDeviceSession, BODY, DID } from '@/services/e2ee/device-session-fixture';
import type { RelayEnvelope } from '@/services/relay/inbound/relay-envelope';
import { MSG_TYPE } from '@/services/wire/message-types';
import { ASK_MISSED, createOfflinePulls } from './offline-pulls';
import { receiveOnce } from './receive-once';

vi.mock('./receive-once');
vi.mock('@/lib/wait');
vi.mock('@/services/relay/inbound/gate/inbound-gate', () => ({ hasBufferedSelfSync: () => true }));

const [BEN, CEM, DAN] = ['b', 'c', 'd'].map((digit) => canonicalDid(digit.repeat(32))) as [
  Did,
  Did,
  Did,
];
const END = { messages: [], nextCursor: undefined, reachedEnd: true };
const ownDid = hexToBytes(BODY);

const text = (seq: number, sender = 'b'.repeat(32)): RelayEnvelope => ({
  ...{ sender: hexToBytes(sender), receiver: ownDid, deviceId: new Uint8Array(16), seq },
  ...{ hlc: { l: seq, c: 0 }, timestamp: seq, serverTimestamp: seq },
  ...{ messageType: MSG_TYPE.MESSAGE, plaintext: Uint8Array.of(1) },
  bundle: { senderId: ownDid, body: ownDid, wraps: [], sigSigner: ownDid },
});

beforeEach(() => {
  vi.mocked(receiveOnce).mockReset().mockResolvedValue(END);
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
});

function setUp() {
  const session = aDeviceSession();
  let isCurrent = true;
  let isSynced = false;
  const settled: number[] = [];
  const acknowledged: number[] = [];
  const ports = {
    session: () => session,
    deps: () => ({ receiveBatches: { closed: false } }) as never,
    sameAccount: () => isCurrent,
    waitForBlockList: vi.fn(async () => true),
    contactsReady: vi.fn(async () => {}),
    contactsLoadedFor: () => true,
    getContacts: vi.fn((): { did: string; state: string }[] => []),
    waitForLocalAccountData: vi.fn(async () => true),
    conversationDids: vi.fn(() => [BEN, '', BEN, DID]),
    setSyncing: vi.fn(),
    hasSynced: () => isSynced,
    markSyncedOnce: () => {
      isSynced = true;
    },
    reviewSentTexts: vi.fn(),
    beginMergeBatch: vi.fn(),
    endMergeBatch: vi.fn(),
    listStrangers: vi.fn(async () => [CEM, BEN, DID]),
    refreshGroupSubs: vi.fn(),
    pullGroups: vi.fn(async () => {}),
    completed: vi.fn(),
    journalFor: () => async () => {},
    replayDecrypted: vi.fn(async (): Promise<RelayEnvelope[]> => []),
    openSettlement: () => async (merged: readonly RelayEnvelope[]) =>
      void settled.push(...merged.map(({ seq }) => seq)),
    mergeGuarded: vi.fn(async () => true),
    mergeDecrypted: vi.fn(async () => {}),
    keepsAny: async () => true,
    sweepTerminal: async () => {},
    retryPending: async () => {},
    catchUp: vi.fn(),
    escapeRounds: new Map([[`${'b'.repeat(32)}|${'0'.repeat(32)}`, 1]]),
    fireDelivered: (messages: readonly RelayEnvelope[]) =>
      void acknowledged.push(...messages.map(({ seq }) => seq)),
  };
  const pulled = () => vi.mocked(receiveOnce).mock.calls.map(([{ peerDid }]) => peerDid);
  const switchAccount = () => {
    isCurrent = false;
  };
  const pulls = createOfflinePulls({
    ...{ ...ports, account: ports, chats: ports as never, chatStore: ports, dispatcher: ports },
    contactStore: ports as never,
    ...{ groups: ports, ingress: ports, journal: ports, owed: ports, recovery: ports },
  });
  return { ...ports, ...pulls, pulls, session, settled, acknowledged, pulled, switchAccount };
}

test('pages of one peer are merged in the order in which they were opened', async () => {
  const { pullPeer, mergeGuarded, settled } = setUp();
  for (const seq of [1, 2]) {
    vi.mocked(receiveOnce).mockImplementationOnce(async ({ journal }) => {
      await journal?.([text(seq)], { failReason: () => undefined });
      return { ...END, messages: [text(seq)] };
    });
  }
  let second: Promise<unknown> | undefined;
  mergeGuarded.mockImplementationOnce(async () => {
    second = pullPeer(BEN, ownDid, 'high');
    await expect.poll(() => receiveOnce).toHaveBeenCalledTimes(2);
    await nextTurn();
    return true;
  });
  await pullPeer(BEN, ownDid);
  await second;
  expect(settled).toEqual([1, 2]);
});

test.each([
  ['gets a thousand pages though each has a gap', (ask: number) => ask % 3 !== 0, 3000],
  ['ends though its page stays held', () => true, 201],
])('a pull %s', async (_, isHeld, asks) => {
  const { pullPeer, pulled } = setUp();
  vi.mocked(receiveOnce).mockImplementation(async () => ({
    ...{ messages: [], nextCursor: {} as never, reachedEnd: false },
    ...(isHeld(pulled().length) && { isHeld: true }),
  }));
  await pullPeer(BEN, ownDid);
  expect(pulled()).toHaveLength(asks);
});

test.each(['ends well', 'fails'])(
  'contacts are pulled when the chats were still being loaded, and that %s',
  async (outcome) => {
    const { run, pulled, waitForLocalAccountData, conversationDids, listStrangers } = setUp();
    listStrangers.mockResolvedValue([]);
    conversationDids.mockReturnValue([]);
    waitForLocalAccountData.mockImplementation(async () => {
      await nextTurn();
      conversationDids.mockReturnValue([DAN]);
      if (outcome === 'fails') throw new Error('no groups');
      return true;
    });
    await run(() => true);
    expect(pulled()).toContain(DAN);
  },
);

test('contacts without a chat are pulled, also those who are added or unblocked later', async () => {
  const { run, pullNewContacts, pulled, getContacts, contactsReady, listStrangers } = setUp();
  const contact = (did: string, state = 'single') => ({ did, state });
  const later = canonicalDid('e'.repeat(32));
  listStrangers.mockResolvedValue([]);
  contactsReady.mockImplementation(async () => {
    getContacts.mockReturnValue([contact(BEN), contact(DAN), contact(CEM, 'blocked')]);
  });
  await pullNewContacts();
  await run(() => true);
  expect(pulled()).toEqual([DID, BEN, DAN, DID]);

  getContacts.mockReturnValue([contact(DAN), contact(CEM), contact(later)]);
  await Promise.all([pullNewContacts(), pullNewContacts()]);
  expect(pulled().slice(4)).toEqual([CEM, later]);
});

test('the own devices are heard first, then everybody, strangers too, then what is lacking', async () => {
  const { run, pulled, completed, setSyncing, pullGroups } = setUp();
  vi.mocked(receiveOnce).mockResolvedValueOnce({ ...END, messages: [text(1), text(2)] });
  expect(await run(() => true)).toBe(2);
  expect(pulled()).toEqual([DID, BEN, CEM, DID]);
  expect(pullGroups).toHaveBeenCalledOnce();
  expect(completed).toHaveBeenCalledWith({ ms: expect.any(Number), merged: 2, peers: 3 });

  expect(await run(() => true)).toBe(0);
  expect(setSyncing.mock.calls).toEqual([[true], [false]]);
});

test('one who fails holds up nobody', async () => {
  const { pulls, run, pulled, listStrangers, pullGroups, completed } = setUp();
  listStrangers.mockRejectedValueOnce(new Error('offline'));
  pullGroups.mockRejectedValueOnce(new Error('offline'));
  vi.mocked(receiveOnce).mockRejectedValueOnce(new Error('offline'));
  expect(await run(() => true)).toBe(-1);
  expect(pulled()).toEqual([DID, BEN, DID]);
  expect(completed).toHaveBeenCalledOnce();
  expect(pulls.isComplete).toBe(false);
  await run(() => true);
  expect(pulls.isComplete).toBe(true);
});

test('a later sync leaves out whoever was asked since, but nobody who was missed', async () => {
  vi.useFakeTimers({ toFake: ['performance'] });
  const { pulls, run, pulled, conversationDids, listStrangers, waitForBlockList } = setUp();
  conversationDids.mockReturnValue([BEN, CEM, DAN]);
  listStrangers.mockResolvedValue([]);
  vi.mocked(receiveOnce).mockImplementation(async ({ peerDid }) => {
    vi.advanceTimersByTime(20_000);
    if (peerDid === BEN) throw new Error('no answer');
    return END;
  });
  await run(() => true);
  expect(pulls.isComplete).toBe(false);
  const next = async (askedBefore?: number) => {
    const seen = pulled().length;
    await run(() => true, askedBefore);
    return pulled()
      .slice(seen)
      .filter((did) => did !== DID);
  };
  expect(await next(ASK_MISSED)).toEqual([BEN]);
  // Ben's store didn't answer, so his messages are fetched last.
  expect(await next()).toEqual([CEM, DAN, BEN]);
  expect(await next(performance.now())).toEqual([CEM, DAN, BEN]);
  waitForBlockList.mockResolvedValueOnce(false);
  expect(await next()).toEqual([]);
  expect(await next(ASK_MISSED)).toEqual([CEM, DAN, BEN]);
  vi.useRealTimers();
});

test('nothing is pulled before it is known who is blocked', async () => {
  const { run, waitForBlockList, pulled } = setUp();
  waitForBlockList.mockResolvedValue(false);
  expect(await run(() => true)).toBe(-1);
  expect(pulled()).toEqual([]);
});

test('pages are merged, settled and acknowledged until the store has no more', async () => {
  const { pullPeer, settled, acknowledged, replayDecrypted, mergeGuarded, catchUp, escapeRounds } =
    setUp();
  const page = (seq: number, rest = {}) => ({ ...END, messages: [text(seq)], ...rest });
  const more = { reachedEnd: false, nextCursor: {} as never };
  vi.mocked(receiveOnce).mockResolvedValueOnce(page(1, more)).mockResolvedValueOnce(page(2));
  mergeGuarded.mockResolvedValueOnce(false);
  // A message that was decrypted earlier but is only added to its chat now, so its sender has no
  // receipt yet.
  replayDecrypted.mockResolvedValueOnce([text(0)]);
  await pullPeer(BEN, ownDid);
  expect(settled).toEqual([2]);
  // One message couldn't be added to its chat, so Ben's messages are pulled again soon.
  expect(catchUp).toHaveBeenCalledExactlyOnceWith(BEN);
  expect(acknowledged).toEqual([0, 1, 2]);
  expect(escapeRounds.size).toBe(0);

  vi.mocked(receiveOnce).mockReset().mockResolvedValue(page(3, more));
  await pullPeer(BEN, ownDid);
  expect(receiveOnce).toHaveBeenCalledTimes(1000);
});

test.for(['no-ik', 'unlisted', 'unproven', 'crypto'] as const)(
  'after a pull, a closed message is tried again soon if only keys are missing: %s',
  async (failReason) => {
    const { pullPeer, catchUp } = setUp();
    const closed = { ...text(1), plaintext: null, failReason };
    vi.mocked(receiveOnce).mockResolvedValueOnce({ ...END, messages: [closed] });
    await pullPeer(BEN, ownDid);
    expect(catchUp).toHaveBeenCalledTimes(failReason === 'crypto' ? 0 : 1);
  },
);

test('what was changed many times elsewhere is fetched once', async () => {
  const { pullPeer, settled, mergeGuarded } = setUp();
  const notice = (seq: number) => ({ ...text(seq), messageType: MSG_TYPE.ACCOUNT_SYNC });
  const messages = [notice(1), notice(2), text(3), text(4), notice(5)];
  vi.mocked(receiveOnce).mockResolvedValueOnce({ ...END, messages });
  mergeGuarded.mockResolvedValueOnce(false);
  await pullPeer(DID, ownDid);
  expect(mergeGuarded).toHaveBeenCalledTimes(4);
  expect(settled).toEqual([2, 3, 4, 5]);
});

test('when the account changes, the rest is left for its next time', async () => {
  const { pullPeer, mergeGuarded, settled, acknowledged, switchAccount } = setUp();
  vi.mocked(receiveOnce).mockResolvedValue({ ...END, messages: [text(1), text(2)] });
  mergeGuarded.mockImplementationOnce(async () => {
    switchAccount();
    return true;
  });
  await pullPeer(DAN, ownDid);
  expect(mergeGuarded).toHaveBeenCalledOnce();
  expect(settled).toEqual([]);
  expect(acknowledged).toEqual([]);
});

test('a call that is still being handled does not hold the session lock', async () => {
  vi.useFakeTimers();
  const { pullPeer, mergeDecrypted } = setUp();
  await pullPeer(BEN, ownDid);
  const [{ onCallSignal }] = vi.mocked(receiveOnce).mock.calls[0] ?? [{}];
  await onCallSignal?.(text(1));
  let fail = () => {};
  mergeDecrypted.mockReturnValueOnce(
    new Promise((_, reject) => {
      fail = () => reject(new Error('busy'));
    }),
  );
  const handed = expect(onCallSignal?.(text(2))).rejects.toThrow('still being handled');
  await vi.advanceTimersByTimeAsync(1000);
  await handed;
  fail();
  vi.useRealTimers();
});
