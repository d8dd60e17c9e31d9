import { beforeEach, expect, test, vi } from 'vitest';
import { MessageState } from '@/core/message-state';
import { canonicalDid, type Did } from '@/lib/did';
import { rowId } from '@/services/chat/messages/chat-fixture';
import { CallTerminal } from '@/services/wire/gen/signal-v1-meeting';
import { getAccountDb, openAccountDb } from '@/state/db/account-db';
import { stopQueueClock } from '@/state/db/queue-fixture';
import { mergeTerminal, type TerminalObservation } from './call-terminal';
import { type CallRecordEntry, createCallTimeline } from './call-timeline';
import * as dao from './chat-dao';
import { createSystemRecords } from './system-records';
import { createMessageWrites } from './tables/message-writes';

vi.spyOn(console, 'log').mockReturnValue();
const warn = vi.spyOn(console, 'warn').mockReturnValue();
beforeEach(stopQueueClock);

const BEN = canonicalDid('b'.repeat(32));
const CARL = canonicalDid('c'.repeat(32));
let identities = 0;

async function setUp() {
  const state = new MessageState();
  const did = canonicalDid(String(++identities).padStart(32, '0'));
  const db = await openAccountDb(did);
  Object.assign(state, { ownerDid: did, loaded: true });
  const writes = createMessageWrites(state, {
    ...dao,
    ...{ getAccountDb, serverTimeNow: () => 1, pushLog: () => {} },
  });
  const ports = {
    ...{ ...dao, ...writes, mergeTerminal },
    addConversation(peer: Did) {
      const known = state.conversations.find((entry) => entry.did === peer);
      if (known) return known.id;
      const id = state.nextLocalId('c');
      const empty = { unread: 0, muted: false, messages: [], hasMore: false };
      state.conversations = [...state.conversations, { id, did: peer, ...empty }];
      state.persistConversation(id);
      return id;
    },
    reviveConv: vi.fn(),
    isAppForeground: vi.fn(() => false),
    notifyCallRecord: vi.fn(),
  };
  const stored = async () => (await dao.loadChats(db)).flatMap(({ messages }) => messages);
  return { state, did, db, ports, stored, ...createCallTimeline(state, ports) };
}

const missed = (rest: Partial<CallRecordEntry> = {}): CallRecordEntry => ({
  ...{ result: 'missed', mediaType: 'audio', durationMs: 0, outgoing: false },
  ...{ text: 'missed', ts: 10, ...rest },
});
const seenBy = (origin: TerminalObservation['origin'], stateVersion = 0n): TerminalObservation => ({
  origin,
  terminal: CallTerminal.fromPartial({ meetingId: 'm', stateVersion }),
});
const answered = { result: 'answered', text: 'answered', durationMs: 5 } as const;

test('a call is recorded once, here and in the database', async () => {
  const { state, ports, stored, appendCallRecord } = await setUp();
  await appendCallRecord(BEN, missed({ meetingId: 'm', notificationRef: 'n' }));
  await appendCallRecord(BEN, missed({ meetingId: 'm', text: 'again' }));
  const [conversation] = state.conversations;
  const call = { result: 'missed', mediaType: 'audio', durationMs: 0 };
  const order = { l: 10, c: 0, dev: '~~', seq: state.idSequence };
  const record = { id: 'call:m', fromMe: false, text: 'missed', ts: 10, order, call };
  expect(conversation).toMatchObject({ did: BEN, unread: 1, messages: [record] });
  expect(await stored()).toEqual([record]);
  expect(ports.notifyCallRecord.mock.calls).toEqual([
    [{ peerDid: BEN, ref: 'call:m', message: record, notificationRef: 'n' }],
  ]);

  state.replace(conversation?.id ?? '', (entry) => ({ ...entry, messages: [] }));
  await appendCallRecord(BEN, missed({ meetingId: 'm' }));
  expect(state.conversations[0]?.messages).toEqual([]);
});

test('a better account of the end takes the place of the record, which stays read', async () => {
  const { state, stored, appendCallRecord } = await setUp();
  const report = (observation: TerminalObservation, rest: Partial<CallRecordEntry> = {}) =>
    appendCallRecord(BEN, missed({ meetingId: 'm', observation, ...rest }));
  await Promise.all([
    report(seenBy('local')),
    report(seenBy('sidecar', 1n), { ...answered, ts: 20 }),
    report(seenBy('peer', 9n)),
  ]);
  const shown = () => state.conversations[0]?.messages[0];
  expect(shown()).toMatchObject({ text: 'answered', ts: 20, order: { l: 20 } });
  expect(shown()?.call).toMatchObject({
    ...{ result: 'answered' },
    terminal: { origin: 'sidecar' },
  });
  expect(await stored()).toEqual([shown()]);

  const id = state.conversations[0]?.id ?? '';
  state.replace(id, (entry) => ({ ...entry, lastReadTs: 20 }));
  await report(seenBy('sidecar', 2n), { ts: 30 });
  expect(state.conversations[0]).toMatchObject({
    unread: 0,
    messages: [{ call: { handled: true } }],
  });

  state.replace(id, (entry) => ({ ...entry, messages: [] }));
  await report(seenBy('sidecar', 3n), { text: 'only in the database' });
  expect(shown()).toBeUndefined();
  expect(await stored()).toMatchObject([{ text: 'only in the database' }]);
});

test.each([
  ['in the open conversation', missed(), true, true, [10, 0]],
  ['while the app is in the background', missed(), true, false, [0, 1]],
  ['in another conversation', missed(), false, true, [0, 1]],
  ['that was answered', missed(answered), true, true, [undefined, 0]],
  ['of ours', missed({ outgoing: true }), true, true, [undefined, 0]],
])('a call %s', async (_, entry, isOpen, isForeground, read) => {
  const { state, ports, appendCallRecord } = await setUp();
  const id = ports.addConversation(BEN);
  if (isOpen) state.activeConversationId = id;
  ports.isAppForeground.mockReturnValue(isForeground);
  await appendCallRecord(BEN, entry);
  const [{ lastReadTs, unread } = {}] = state.conversations;
  expect([lastReadTs, unread]).toEqual(read);
});

test('a call that is missed while no message is loaded leads its conversation', async () => {
  const { state, ports, db, appendCallRecord } = await setUp();
  const id = ports.addConversation(BEN);
  state.replace(id, (entry) => ({ ...entry, hasMore: true }));
  await appendCallRecord(BEN, missed({ meetingId: 'm' }));
  expect(state.conversations[0]).toMatchObject({ unread: 1, messages: [{ id: 'call:m' }] });
  const sql = 'SELECT last_msg_id FROM conversation WHERE id = ?';
  expect(await dao.hasMessage(db, rowId('call:m'))).toBe(true);
  expect(await db.getFirstAsync(sql, [id])).toEqual({ last_msg_id: 'call:m' });
});

test('a record that is not ours to write is refused, and the next one goes on', async () => {
  const { state, did, ports, appendCallRecord } = await setUp();
  const observation = seenBy('local');
  await appendCallRecord(BEN, missed({ meetingId: 'm', observation }));
  const cases: [Did, CallRecordEntry, string][] = [
    [BEN, missed({ accountDid: CARL }), 'call history account is not ready'],
    [BEN, missed({ observation }), 'call history database is not ready'],
    [CARL, missed({ meetingId: 'm', observation }), 'call history peer mismatch'],
  ];
  for (const [peer, entry, text] of cases) {
    await expect(appendCallRecord(peer, entry)).rejects.toThrow(text);
  }
  state.replace(state.conversations[0]?.id ?? '', (entry) => ({ ...entry, messages: [] }));
  await expect(appendCallRecord(CARL, missed({ meetingId: 'm', observation }))).rejects.toThrow(
    'persisted call history peer mismatch',
  );

  ports.notifyCallRecord.mockImplementation(() => {
    throw new Error('no channel');
  });
  await appendCallRecord(BEN, missed({ accountDid: did }));
  expect(state.conversations[0]?.messages).toHaveLength(1);
  expect(warn).toHaveBeenLastCalledWith('[chats] Call record notification failed:', 'no channel');

  const late = appendCallRecord(BEN, missed());
  state.ownerDid = CARL;
  await late;
  expect(state.conversations[0]?.messages).toHaveLength(1);
});

test('lines of the app carry the number of their id', async () => {
  const { state, ports, stored } = await setUp();
  const id = ports.addConversation(BEN);
  state.replace(id, (entry) => ({ ...entry, groupId: 'g' }));
  const meeting = { kind: 'started', hostDid: BEN, durationSec: 0, participants: 0 } as const;
  const records = createSystemRecords(state, {
    persistMsg: ports.persistMsg,
    meetingRecordPreview: ({ kind }) => kind,
  });
  records.appendLocalGroupSystemMessage('g', 'joined');
  records.appendLocalGroupSystemMessage('h', 'joined');
  records.appendMeetingRecord(id, meeting);
  const messages = state.conversations[0]?.messages ?? [];
  expect(messages).toMatchObject([
    { text: 'joined', system: true },
    { text: 'started', meeting },
  ]);
  for (const { id, order } of messages) expect(id).toMatch(new RegExp(`-${order?.seq}$`));
  expect(await stored()).toEqual(messages);
});
