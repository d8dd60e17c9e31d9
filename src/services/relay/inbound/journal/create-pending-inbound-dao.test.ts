import { beforeEach, expect, test } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { openDatabase } from '@/platform/database';
import { isCountable } from '@/services/relay/inbound/protocol-policy';
import type { AccountDb } from '@/state/db/create-account-db';
import { runMigrations } from '@/state/db/run-migrations';
import { didNamed } from '../../../../../test/did-named';
import { createPendingInboundDao, type NewPendingInboundItem } from './create-pending-inbound-dao';

const PEER = canonicalDid('a'.repeat(32));

let files = 0;
let db: AccountDb;
let now = 100;

const dao = createPendingInboundDao({
  dbWrite: (task) => task(),
  serverTimeNow: () => now,
  isCountable,
});

beforeEach(async () => {
  files += 1;
  db = await openDatabase(`pending-${files}.db`, 'ab'.repeat(32));
  await runMigrations(db, { searchableText: (text) => text });
  now = 100;
  return () => db.closeAsync();
});

const closed: NewPendingInboundItem = {
  id: 'dd:1',
  peerDid: PEER,
  senderHex: 'aa',
  deviceHex: 'dd',
  seq: 1,
  messageType: 2,
  wire: new Uint8Array([1]),
  plaintext: null,
  reason: 'crypto',
  gen: 3,
};
const read = { plaintext: new Uint8Array([9]), reason: null };
const opened = { ...closed, ...read };

/**
 * Reads the first message from `PEER` in the journal, with its bytes in a form that can be
 * compared.
 */
async function row() {
  const [item] = await dao.readPending(db, await dao.listPendingByPeer(db, PEER));
  const { wire, plaintext } = item ?? closed;
  return (
    item && {
      ...item,
      wire: new Uint8Array(wire),
      plaintext: plaintext && new Uint8Array(plaintext),
    }
  );
}

test('what is known of a message stays, and its tries to merge begin at 0', async () => {
  await dao.journalBatch(db, [closed]);
  await dao.notePendingMergeFailure(db, closed.id);
  for (const reason of ['crypto', 'opk-gone', 'storage'] as const) {
    await dao.notePendingFailure(db, closed.id, reason);
  }
  expect(await row()).toEqual({
    ...closed,
    isOpened: false,
    reason: 'storage',
    tries: 2,
    firstSeen: 100,
    lastTry: 100,
    blockedSince: null,
  });

  // A stranger's message with the same number as the saved one, which it must not replace.
  await dao.journalBatch(db, [{ ...closed, wire: new Uint8Array([9]), reason: 'unlisted' }]);
  const kept = await dao.readPending(db, await dao.listPendingByPeer(db, PEER));
  expect(kept.map(({ wire }) => [...wire])).toEqual([[...closed.wire]]);

  now = 200;
  await dao.journalBatch(db, [opened]);
  expect(await row()).toMatchObject({ ...opened, tries: 0, firstSeen: 100 });
  await dao.notePendingMergeFailure(db, closed.id);
  await dao.journalBatch(db, [{ ...closed, peerDid: didNamed('bb'), wire: new Uint8Array([2]) }]);
  await dao.putPending(db, { ...closed, wire: new Uint8Array([3]) });
  expect(await row()).toMatchObject({ ...opened, tries: 1, lastTry: 200 });
});

test('a batch is written as a whole or not at all', async () => {
  const broken = { ...closed, id: 'dd:2', wire: null as never };
  await expect(dao.journalBatch(db, [closed, broken])).rejects.toThrow();
  expect(await row()).toBeUndefined();
});

test('rows come by number, and go by their ids', async () => {
  const items = [3, 1, 2].map((seq) => ({ ...closed, id: `dd:${seq}`, seq }));
  await dao.journalBatch(db, items);
  const listed = await dao.listPendingByDevice(db, 'aa', 'dd');
  expect(listed.map(({ seq }) => seq)).toEqual([1, 2, 3]);
  await dao.deletePendingMany(db, ['dd:1', 'dd:3', 'dd:9']);
  expect(await dao.countPendingByDevice(db, 'aa', 'dd')).toBe(1);
  await dao.notePendingTry(db, 'dd:2');
  expect(await row()).toMatchObject({ id: 'dd:2', tries: 1 });
  await dao.removePending(db, 'dd:2');
  expect(await row()).toBeUndefined();
});

test('of what does not open only the newest of a sender is kept, and what is hopeless goes first', async () => {
  const rows = Array.from({ length: 505 }, (_, seq) => ({ ...closed, id: `dd:${seq}`, seq }));
  const spared = [
    { ...closed, id: 'ee:1', senderHex: 'bb' },
    { ...closed, id: 'dd:waits', reason: 'no-ik' as const },
    { ...opened, id: 'dd:opened' },
  ];
  const hopeless = { ...closed, id: 'dd:hopeless', seq: 999, reason: 'hopeless' as const };
  await dao.journalBatch(db, [hopeless, ...spared, ...rows]);
  const left = new Set((await dao.listPendingByPeer(db, PEER)).map(({ id }) => id));
  expect(left.size).toBe(503);
  for (const { id } of spared) expect(left).toContain(id);
  expect(['dd:hopeless', 'dd:4', 'dd:5'].map((id) => left.has(id))).toEqual([false, false, true]);
});

test('of what somebody blocked has written, the newest is kept until the user lifts the block', async () => {
  const rows = Array.from({ length: 502 }, (_, seq) => ({ ...opened, id: `dd:${seq}`, seq }));
  await dao.journalBatch(db, rows);
  const ids = rows.slice(0, 501).map(({ id }) => id);
  await dao.keepFromBlocked(db, ids, 'aa', 3);
  await dao.keepFromBlocked(db, ['dd:1'], 'aa', 7);
  const left = await dao.listPendingByPeer(db, PEER);
  expect(left.map(({ id }) => id)).toEqual(rows.slice(1).map(({ id }) => id));
  expect(left[0]).toMatchObject({ id: 'dd:1', blockedSince: 3 });
  await dao.forgetFromBlocked(db, PEER);
  expect(await dao.listPendingByPeer(db, PEER)).toMatchObject([{ id: 'dd:501' }]);
});

test('long texts of somebody blocked take the place of their older ones, and of nothing else', async () => {
  const long = { ...closed, wire: new Uint8Array(900_000) };
  const waiting = [1, 2, 3, 4, 5].map((seq) => ({ ...long, id: `waits:${seq}`, seq }));
  const refused = [6, 7, 8, 9, 10].map((seq) => ({ ...long, ...read, id: `dd:${seq}`, seq }));
  await dao.journalBatch(db, [...waiting, ...refused]);
  const ids = refused.map(({ id }) => id);
  await dao.keepFromBlocked(db, ids, 'aa', 3);
  const left = await dao.listPendingByPeer(db, PEER);
  expect(left.map(({ seq }) => seq)).toEqual([1, 2, 3, 4, 5, 7, 8, 9, 10]);
});

test('a message is in its chat if one with its name is there, readable', async () => {
  await db.execAsync(`
    INSERT INTO conversation (id, kind, peer_did, group_id, updated_at)
    VALUES ('c', 'direct', '${PEER}', NULL, 0), ('other', 'direct', 'did:zq:bb', NULL, 0),
      ('g', 'group', '', 'ee', 0);
    INSERT INTO message (id, conv_id, ts, created_at, undecryptable)
    VALUES ('dd:1', 'c', 0, 0, 0), ('dd:2', 'c', 0, 0, 1), ('dd:30', 'c', 0, 0, 0),
      ('dd:4', 'other', 0, 0, 0), ('dd:5', 'g', 0, 0, 0),
      ('dd:6', 'g', 0, 0, 0), ('dd:6~ab', 'c', 0, 0, 0);`);
  const received = [1, 2, 3, 4, 5, 6, 7].map((seq) => ({ ...closed, id: `${seq}`, seq }));
  expect(await dao.existingMessageIds(db, received)).toEqual(['1', '6']);
  expect(await dao.existingMessageIds(db, [])).toEqual([]);
});
