import { expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { upsertConversation, upsertMessage } from '@/services/chat/chat-dao';
import { rowId } from '@/services/chat/messages/chat-fixture';
import { journalBatch } from '@/services/relay/inbound/journal/pending-inbound-dao';
import { MSG_TYPE } from '@/services/wire/message-types';
import { closeAccountDb, openAccountDb } from '@/state/db/account-db';
import {
  exclusionsFor,
  receiptCacheFor,
  recordAccepted,
  recordRejected,
  storeReceiptCache,
} from './receipt-ledger';

const BEN = canonicalDid('b'.repeat(32));
const DEVICE = 'd'.repeat(32);

let identities = 0;
const openDb = (id = ++identities) => openAccountDb(`did:zq:${String(id).padStart(32, '0')}`);

const pending = (seq: number, plaintext: Uint8Array | null) => ({
  ...{ id: `${DEVICE}:${seq}`, peerDid: BEN, senderHex: 'b'.repeat(32), deviceHex: DEVICE, seq },
  ...{ messageType: MSG_TYPE.MESSAGE, wire: Uint8Array.of(1), plaintext, reason: null, gen: 0 },
});

test('what was refused is left out of receipts, for this account alone', async () => {
  await openDb();
  const ranges = async () => (await exclusionsFor(BEN)).get(DEVICE);
  await recordAccepted(BEN, DEVICE, 4);
  expect(await ranges()).toBeUndefined();
  // The first call isn't awaited, so the second begins before the first has ended.
  void recordRejected(BEN, DEVICE, 5);
  await recordRejected(BEN, DEVICE.toUpperCase(), 9);
  expect(await ranges()).toEqual([[5, 9]]);
  await recordAccepted(BEN, DEVICE, 7);
  const kept = [
    [5, 6],
    [8, 9],
  ];
  expect(await ranges()).toEqual(kept);

  const own = identities;
  await openDb();
  expect(await ranges()).toBeUndefined();
  const db = await openDb(own);
  expect(await ranges()).toEqual(kept);
  const stored = await db.getAllAsync('SELECT * FROM receipt_exclusion');
  expect(stored).toEqual([
    { peer_hex: 'b'.repeat(32), sender_dev: DEVICE, ranges: '[[5,6],[8,9]]', open: 0 },
  ]);
});

test('so is what opened but is not shown yet', async () => {
  const db = await openDb();
  await journalBatch(db, [
    pending(10, Uint8Array.of(1)),
    pending(11, Uint8Array.of(1)),
    pending(12, null),
  ]);
  expect(await exclusionsFor(BEN)).toEqual(new Map([[DEVICE, [[10, 11]]]]));
  const isShown = (id: string) => id === `${DEVICE}:10`;
  expect(await exclusionsFor(BEN, isShown)).toEqual(new Map([[DEVICE, [[11, 11]]]]));

  const conversation = { id: 'c', did: BEN, unread: 0, muted: false, messages: [], hasMore: false };
  await upsertConversation(db, conversation, 1);
  for (const seq of [10, 11]) {
    await upsertMessage(db, 'c', {
      id: rowId(`${DEVICE}:${seq}`),
      fromMe: false,
      text: 'hi',
      ts: seq,
    });
  }
  expect(await exclusionsFor(BEN)).toEqual(new Map());
});

test('what a device acknowledged is kept, unless the record is damaged', async () => {
  const db = await openDb();
  const cache = { w: new Map([[DEVICE, 7]]), exclusions: new Map([[DEVICE, [[2, 3] as const]]]) };
  await storeReceiptCache(BEN, DEVICE, 'read', cache);
  expect(await receiptCacheFor(BEN, DEVICE, 'read')).toEqual(cache);
  expect(await receiptCacheFor(BEN, DEVICE, 'delivered')).toBeNull();
  vi.spyOn(console, 'warn').mockReturnValue();
  for (const w of ['{', '{"d":"7"}']) {
    await db.runAsync('UPDATE receipt_cache SET w = ?', [w]);
    expect(await receiptCacheFor(BEN, DEVICE, 'read')).toBeNull();
  }
});

test('without a database nothing is promised', async () => {
  await closeAccountDb();
  vi.spyOn(console, 'warn').mockReturnValue();
  await recordAccepted(BEN, DEVICE, 1);
  expect(await receiptCacheFor(BEN, DEVICE, 'read')).toBeNull();
  const cache = { w: new Map(), exclusions: new Map() };
  for (const attempt of [
    recordRejected(BEN, DEVICE, 1),
    exclusionsFor(BEN),
    storeReceiptCache(BEN, DEVICE, 'read', cache),
  ]) {
    await expect(attempt).rejects.toThrow('account library not open');
  }
});
