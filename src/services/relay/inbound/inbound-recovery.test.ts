import { beforeEach, expect, test, vi } from 'vitest';
import { configureMessageDeps } from '@/core/message-deps';
import { canonicalDid } from '@/lib/did';
import { aDeviceSession, BODY } from '@/services/e2ee/device-session-fixture';
import { accountIks } from '@/services/relay/account-iks';
import { MSG_TYPE } from '@/services/wire/message-types';
import { createCatchUp } from './catch-up';
import { createInboundRecovery } from './inbound-recovery';
import type { PendingHead, PendingInboundItem } from './journal/create-pending-inbound-dao';
import { createOwedMessages } from './journal/owed-messages';
import { JOURNAL_TERMINAL_MS, type PendingReason } from './protocol-policy';
import type { RelayEnvelope } from './relay-envelope';

const PEER_HEX = 'ff'.repeat(16);
const PEER = canonicalDid(PEER_HEX);
const DEVICE_HEX = '04'.repeat(16);
const ownDid = Uint8Array.from(Buffer.from(BODY, 'hex'));
const session = aDeviceSession();
const now = 1_700_000_000_000;

const kv = new Map<string, unknown>();
const askForKey = vi.spyOn(accountIks, 'getPeerAccountIk').mockResolvedValue('aa');

beforeEach(() => {
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
  vi.useFakeTimers({ toFake: ['Date'], now });
  kv.clear();
  const store = {
    get: async (key: string) => (kv.get(key) ?? null) as never,
    set: async (key: string, value: unknown) => void kv.set(key, value),
    remove: async () => {},
    keysWithPrefix: async () => [],
    removeMany: async () => {},
  };
  configureMessageDeps({ kv: store, secure: store });
  return () => vi.useRealTimers();
});

const aRow = (seq: number, change: Partial<PendingInboundItem> = {}): PendingInboundItem => ({
  isOpened: Boolean(change.plaintext),
  id: `d:${seq}`,
  peerDid: PEER,
  senderHex: PEER_HEX,
  deviceHex: DEVICE_HEX,
  seq,
  messageType: MSG_TYPE.MESSAGE,
  wire: new Uint8Array([255]),
  tries: 0,
  firstSeen: now,
  lastTry: null,
  plaintext: null,
  blockedSince: null,
  reason: 'crypto',
  gen: 0,
  ...change,
});

function setUp(rows: PendingInboundItem[] = []) {
  const journal = {
    listByPeer: async () => rows,
    listByDevice: async () => rows,
    read: async (heads: readonly PendingHead[]) => rows.filter((row) => heads.includes(row)),
    deleteMany: vi.fn(async () => {}),
  };
  const ports = {
    session: () => session,
    deps: () => null,
    sameAccount: () => true,
    open: () => journal,
    isPersistReady: () => true,
    appendUndecryptable: vi.fn(),
    allowsIncomingMsg: vi.fn((_peer: string) => true),
    beginMergeBatch() {},
    endMergeBatch() {},
    flushMergeBatch: vi.fn(),
    replenishOpks: vi.fn(async () => 20),
    openSettlement: () => async () => {},
    mergeGuarded: async () => true,
    fireDelivered() {},
    pullPeer: vi.fn(async () => true),
    sendPlaintext: vi.fn(async () => null),
  };
  const owed = createOwedMessages({ open: ports.open, chats: ports });
  const neighbours = { account: ports, chats: ports, devices: ports, journal: ports, owed };
  const recovery = createInboundRecovery({ ...ports, ...neighbours });
  const fail = (seq: number, failReason: PendingReason, messageType: number = MSG_TYPE.MESSAGE) =>
    recovery.noteRealtimeUndecryptable(
      {
        sender: new Uint8Array(16).fill(255),
        deviceId: new Uint8Array(16).fill(4),
        seq,
        messageType,
        plaintext: null,
        failReason,
        bundle: { wraps: [{ tag: Uint8Array.from(Buffer.from(session.deviceId, 'hex')) }] },
      } as RelayEnvelope,
      ownDid,
    );
  return { ...ports, ...journal, owed, recovery, fail };
}

test('the second new message in a row that does not open has both sides begin anew', async () => {
  const { fail, sendPlaintext } = setUp();
  kv.set(`dr.peerseq.v1.none.${PEER_HEX}.${DEVICE_HEX}`, 5);
  await fail(6, 'crypto');
  await fail(5, 'crypto'); // Message 5 was decrypted before, so it resets the failure count.
  await fail(7, 'storage');
  await fail(8, 'crypto', MSG_TYPE.DELIVERED);
  await fail(9, 'crypto');
  expect(sendPlaintext).not.toHaveBeenCalled();

  await fail(10, 'crypto');
  await expect.poll(() => sendPlaintext.mock.calls).toHaveLength(1);
  expect(sendPlaintext).toHaveBeenCalledWith(PEER, expect.anything(), {
    messageType: MSG_TYPE.DELIVERED,
    allowHandshake: true,
  });
  await fail(11, 'crypto');
  await fail(12, 'crypto');
  expect(sendPlaintext).toHaveBeenCalledOnce();
});

test('a broken session shows what failed three times, and keeps it', async () => {
  const { recovery, appendUndecryptable, allowsIncomingMsg, deleteMany } = setUp([
    aRow(1, { tries: 3 }),
    aRow(2, { tries: 2 }),
    aRow(3, { tries: 3, reason: 'no-ik' }),
    aRow(4, { tries: 3, messageType: MSG_TYPE.REACTION }),
  ]);
  allowsIncomingMsg.mockReturnValueOnce(false);
  await recovery.condemn(PEER_HEX, DEVICE_HEX, 'somebody blocked');
  expect(appendUndecryptable).not.toHaveBeenCalled();

  await recovery.condemn(PEER_HEX, DEVICE_HEX, 'test');
  expect(appendUndecryptable).toHaveBeenCalledExactlyOnceWith(PEER, {
    id: `${DEVICE_HEX}:1`,
    ts: now,
  });
  expect(deleteMany).not.toHaveBeenCalled();
});

test('after two weeks a message is given up, and said so unless it was false', async () => {
  const old = { firstSeen: now - JOURNAL_TERMINAL_MS };
  const { owed, appendUndecryptable, flushMergeBatch, deleteMany } = setUp([
    aRow(1, old),
    aRow(2, { firstSeen: old.firstSeen + 1 }),
    aRow(3, { ...old, plaintext: new Uint8Array() }),
    aRow(4, { ...old, reason: 'forged' }),
  ]);
  await owed.sweepTerminal(PEER);
  expect(appendUndecryptable.mock.calls).toEqual([
    [PEER, { id: `${DEVICE_HEX}:1`, ts: old.firstSeen }],
  ]);
  expect(deleteMany).toHaveBeenCalledExactlyOnceWith(['d:1', 'd:4']);
  expect(flushMergeBatch).toHaveBeenCalledBefore(deleteMany);
});

test('a message without keys waits longer, and begins no chat if its sender is invented', async () => {
  const { owed, appendUndecryptable, deleteMany } = setUp([
    aRow(1, { firstSeen: now - JOURNAL_TERMINAL_MS, reason: 'no-ik' }),
  ]);
  await owed.sweepTerminal(PEER);
  vi.setSystemTime(now + JOURNAL_TERMINAL_MS);
  askForKey.mockRejectedValueOnce(new Error('offline'));
  await owed.sweepTerminal(PEER);
  expect(deleteMany).not.toHaveBeenCalled();

  askForKey.mockResolvedValueOnce('');
  await owed.sweepTerminal(PEER);
  expect(deleteMany).toHaveBeenCalledOnce();
  expect(appendUndecryptable).not.toHaveBeenCalled();
  await owed.sweepTerminal(PEER);
  expect(appendUndecryptable).toHaveBeenCalledOnce();
});

test('whoever taps on an unreadable message gets fresh prekeys and another pull', async () => {
  const { recovery, replenishOpks, pullPeer } = setUp();
  replenishOpks.mockRejectedValueOnce(new Error('offline'));
  await recovery.retryDecrypt(PEER);
  expect(pullPeer).toHaveBeenCalledExactlyOnceWith(PEER, ownDid);
});

test('what is missing is pulled until nothing waits any more, soon after an outage', async () => {
  const sleeps: number[] = [];
  const outage = Array.from({ length: 7 }, () => undefined);
  const answers = [true, true, ...outage, false, true];
  const catchUp = createCatchUp({
    isWaiting: async () => answers.length > 0,
    async pull() {
      const answer = answers.shift();
      if (answer === undefined) throw new Error('store away');
      return answer;
    },
    sleep: async (ms) => void sleeps.push(ms),
  });
  catchUp(PEER);
  catchUp(PEER);
  await expect.poll(() => answers).toEqual([]);
  expect(sleeps).toEqual([1000, 15_000, 30_000, ...Array.from({ length: 8 }, () => 10_000)]);
});
