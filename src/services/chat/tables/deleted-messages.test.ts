import { expect, test } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { message, PEER } from '@/services/chat/messages/chat-fixture';
import { openAccountDb } from '@/state/db/account-db';
import { createDeletedMessages } from './deleted-messages';

const place = { l: 1, c: 0, dev: 'd1', seq: 7 };
const ok = message('d1:7', 1, { text: 'ok', senderDid: PEER, order: place });

test.for([
  ['the deleted one, read again', {}, true],
  ['the same text, written once more', { order: { ...place, seq: 8 } }, false],
  ['the same text and number, from another device', { order: { ...place, dev: 'd2' } }, false],
  ['somebody else who uses that number', { senderDid: canonicalDid('e'.repeat(32)) }, false],
  ['another text under that number', { text: 'no' }, false],
] as const)(
  'of what comes after a deletion, only the deleted message stays away: %s',
  async ([, change, isAway]) => {
    const db = await openAccountDb(PEER);
    const { noteDeleted, wasDeleted } = createDeletedMessages(() => db);
    noteDeleted([ok]);
    expect(wasDeleted({ ...ok, ...change })).toBe(isAway);
    const restarted = createDeletedMessages(() => db);
    await restarted.loadDeleted(db);
    expect(restarted.wasDeleted({ ...ok, ...change })).toBe(isAway);
  },
);
