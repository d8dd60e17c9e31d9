import { beforeEach, expect, test, vi } from 'vitest';
import { configureMessageDeps } from '@/core/message-deps';
import { canonicalDid } from '@/lib/did';
import { CodedError } from '@/lib/errors';
import { aDeviceSession, BODY } from '@/services/e2ee/device-session-fixture';
import {
  journalIdOf,
  messageFromEnvelope,
  type RelayEnvelope,
} from '@/services/relay/inbound/relay-envelope';
import { MSG_TYPE } from '@/services/wire/message-types';
import { encodeMessage } from '@/services/wire/relay-codec';
import type {
  NewPendingInboundItem,
  PendingHead,
  PendingInboundItem,
} from './create-pending-inbound-dao';
import { createInboundJournal } from './inbound-journal';

const PEER = canonicalDid('02'.repeat(16));
const ownDid = Uint8Array.from(Buffer.from(BODY, 'hex'));
const session = aDeviceSession();

beforeEach(() => {
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
  configureMessageDeps({ kv: { get: async () => 7 } as never });
});

const aMessage = (seq: number, change: Partial<RelayEnvelope> = {}): RelayEnvelope => ({
  sender: new Uint8Array(16).fill(2),
  receiver: ownDid,
  deviceId: new Uint8Array(16).fill(4),
  seq,
  hlc: { l: seq, c: 0 },
  timestamp: 0,
  serverTimestamp: 0,
  messageType: MSG_TYPE.MESSAGE,
  bundle: {
    senderId: new Uint8Array(16),
    body: new Uint8Array(),
    wraps: [{ tag: Uint8Array.from(Buffer.from(session.deviceId, 'hex')), wrap: new Uint8Array() }],
    sigSigner: new Uint8Array(),
  },
  plaintext: new Uint8Array([seq]),
  ...change,
});

function setUp(rows: PendingInboundItem[] = []) {
  const store = {
    existingMessageIds: vi.fn(async (): Promise<string[]> => []),
    journalBatch: vi.fn(async (_items: readonly NewPendingInboundItem[]) => {}),
    listByPeer: async () => rows,
    read: async (heads: readonly PendingHead[]) => rows.filter((row) => heads.includes(row)),
    deleteMany: vi.fn(async () => {}),
    keepFromBlocked: vi.fn(async () => {}),
    noteMergeFailure: vi.fn(async () => {}),
  };
  const ports = {
    session: () => session,
    sameAccount: vi.fn(() => true),
    isPersistReady: vi.fn(() => true),
    isAllWritten: vi.fn(async () => true),
    mergeDecrypted: vi.fn(async (_message: RelayEnvelope) => {}),
    placeOwed: vi.fn(() => true),
    beginMergeBatch: vi.fn(),
    endMergeBatch: vi.fn(),
    flushMergeBatch: vi.fn(),
    isBlocked: vi.fn(() => false),
    startOfBlock: () => 5,
    hadBlockEnded: vi.fn((_peer: string, _from: number, _time: number) => false),
    store: { open: vi.fn((): typeof store | null => store) },
  };
  const journal = createInboundJournal({
    ...{ account: ports, chats: ports, dispatcher: ports, owed: ports },
    ...{ contactStore: ports, pastBlocks: ports },
    store: ports.store,
  });
  const write = (...messages: RelayEnvelope[]) =>
    journal.journalFor(session)(messages, { failReason: () => 'no-session' });
  return { ...ports, ...store, journal, write };
}

const rowOf = (seq: number, tries: number): PendingInboundItem => ({
  isOpened: true,
  id: `d:${seq}`,
  peerDid: PEER,
  senderHex: '02'.repeat(16),
  deviceHex: '04'.repeat(16),
  seq,
  messageType: MSG_TYPE.MESSAGE,
  wire: encodeMessage(messageFromEnvelope(aMessage(seq))),
  tries,
  firstSeen: 0,
  lastTry: null,
  plaintext: new Uint8Array([seq]),
  reason: null,
  gen: 0,
  blockedSince: null,
});

test('what is worth keeping is written down, unless the chat has it', async () => {
  const { write, journalBatch, existingMessageIds } = setUp();
  existingMessageIds.mockResolvedValueOnce([journalIdOf(aMessage(1))]);
  const closed = { plaintext: null };
  await write(
    aMessage(1),
    aMessage(2),
    aMessage(3, { ...closed, failReason: 'crypto' }),
    aMessage(4, closed),
    aMessage(5, { messageType: MSG_TYPE.READ }),
    aMessage(6, { ...closed, messageType: MSG_TYPE.READ }),
    aMessage(7, { messageType: MSG_TYPE.GROUP_READ }),
    aMessage(8, { bundle: { ...aMessage(8).bundle, wraps: [] } }),
    aMessage(9, { sender: ownDid, receiver: new Uint8Array(16).fill(2) }),
  );
  const [items = []] = journalBatch.mock.lastCall ?? [];
  expect(items.map(({ seq, reason }) => [seq, reason])).toEqual([
    [2, null],
    [3, 'crypto'],
    [4, 'no-session'],
    [5, null],
    [9, null],
  ]);
  expect(items.every(({ peerDid, gen }) => peerDid === PEER && gen === 7)).toBe(true);
});

test('nobody takes the place of a message by giving their device the id of its sender’s', async () => {
  const { write, journalBatch } = setUp();
  await write(aMessage(1), aMessage(1, { sender: new Uint8Array(16).fill(6) }));
  const [items = []] = journalBatch.mock.lastCall ?? [];
  expect(new Set(items.map(({ id }) => id)).size).toBe(2);
});

test('without its database nothing is received, but what needs none passes', async () => {
  const { write, store, sameAccount } = setUp();
  store.open.mockReturnValue(null);
  await write(aMessage(1, { messageType: MSG_TYPE.GROUP_READ }));
  await expect(write(aMessage(1))).rejects.toThrow('account library not open: cannot journal');
  sameAccount.mockReturnValue(false);
  await expect(write(aMessage(1))).rejects.toThrow('refusing to journal into another account');
});

test('a message leaves the journal only after its conversation is written', async () => {
  const { journal, flushMergeBatch, isAllWritten, deleteMany } = setUp();
  isAllWritten.mockResolvedValueOnce(false);
  await journal.openSettlement(session)([aMessage(1)]);
  expect(deleteMany).not.toHaveBeenCalled();
  await journal.openSettlement(session)([aMessage(1)]);
  expect(flushMergeBatch).toHaveBeenCalledWith([PEER]);
  expect(flushMergeBatch).toHaveBeenCalledBefore(deleteMany);
});

test('what could not be merged is merged later, and given up after three tries', async () => {
  const { journal, mergeDecrypted, placeOwed, deleteMany, isPersistReady, noteMergeFailure } =
    setUp([
      rowOf(1, 0),
      rowOf(2, 2),
      rowOf(3, 3),
      { ...rowOf(4, 0), plaintext: null, isOpened: false },
    ]);
  const replay = () => journal.replayDecrypted(PEER, ownDid, session);
  isPersistReady.mockReturnValue(false);
  await replay();
  expect(deleteMany).not.toHaveBeenCalled();

  isPersistReady.mockReturnValue(true);
  mergeDecrypted.mockClear();
  mergeDecrypted.mockRejectedValueOnce(new Error('full'));
  await replay();
  expect(mergeDecrypted.mock.calls.map(([{ seq, plaintext }]) => [seq, plaintext])).toEqual([
    [1, new Uint8Array([1])],
    [2, new Uint8Array([2])],
  ]);
  expect(placeOwed).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ seq: 3 }));
  expect(noteMergeFailure).toHaveBeenCalledExactlyOnceWith(journalIdOf(aMessage(1)), PEER);
  expect(deleteMany.mock.calls).toEqual([[['d:3']], [[journalIdOf(aMessage(2))]]]);
});

test('what came from somebody blocked waits, and is merged if a block had ended by then', async () => {
  const waiting = [10, 20].map((firstSeen) => ({ ...rowOf(firstSeen, 0), firstSeen }));
  const { journal, isBlocked, hadBlockEnded, mergeDecrypted, keepFromBlocked, deleteMany } = setUp(
    waiting.map((row) => ({ ...row, blockedSince: 5 })),
  );
  isBlocked.mockReturnValue(true);
  const texts = [aMessage(1), aMessage(3)];
  const key = aMessage(2, { messageType: MSG_TYPE.GROUP_KEY_DIST });
  for (const message of [...texts, key]) await journal.mergeGuarded(message, ownDid);
  await journal.openSettlement(session)([...texts, key]);
  const ids = texts.map(journalIdOf);
  expect(keepFromBlocked).toHaveBeenCalledExactlyOnceWith(ids, '02'.repeat(16), 5);
  expect(deleteMany).toHaveBeenCalledExactlyOnceWith([journalIdOf(key)]);

  mergeDecrypted.mockClear();
  hadBlockEnded.mockImplementation((_peer, from, time) => from === 5 && time >= 20);
  await journal.replayDecrypted(PEER, ownDid, session);
  expect(mergeDecrypted).not.toHaveBeenCalled();
  isBlocked.mockReturnValue(false);
  await journal.replayDecrypted(PEER, ownDid, session);
  const merged = mergeDecrypted.mock.calls.map(([{ seq, serverTimestamp }]) => [
    seq,
    serverTimestamp,
  ]);
  expect(merged).toEqual([[20, 20]]);
  expect(deleteMany).toHaveBeenLastCalledWith([journalIdOf(aMessage(20))]);
});

test('an outage uses up none of the tries', async () => {
  const { journal, mergeDecrypted, noteMergeFailure } = setUp();
  mergeDecrypted.mockRejectedValue(new CodedError('ERR_NETWORK'));
  expect(await journal.mergeGuarded(aMessage(1), ownDid)).toBe(false);
  expect(noteMergeFailure).not.toHaveBeenCalled();
});

test('a change of the account stops a replay, and nothing is taken out of the journal', async () => {
  const { journal, sameAccount, mergeDecrypted, deleteMany, endMergeBatch } = setUp([
    rowOf(1, 0),
    rowOf(2, 0),
  ]);
  sameAccount.mockReturnValueOnce(true).mockReturnValue(false);
  await journal.replayDecrypted(PEER, ownDid, session);
  expect(mergeDecrypted).toHaveBeenCalledOnce();
  expect(deleteMany).not.toHaveBeenCalled();
  expect(endMergeBatch).toHaveBeenCalledOnce();
});

test('a request for a group key that comes by two roads at once is answered once', async () => {
  const { journal, mergeDecrypted } = setUp();
  const request = aMessage(1, { messageType: MSG_TYPE.GROUP_KEY_REQ });
  const merge = () => journal.mergeGuarded(request, ownDid);
  expect(await Promise.all([merge(), merge()])).toEqual([true, true]);
  expect(mergeDecrypted).toHaveBeenCalledOnce();
  await merge();
  expect(mergeDecrypted).toHaveBeenCalledTimes(2);
});
