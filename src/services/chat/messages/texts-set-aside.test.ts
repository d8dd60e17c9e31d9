import { expect, test } from 'vitest';
import { serverTimeNow } from '@/core/server-clock';
import { canonicalDid } from '@/lib/did';
import { NOBODY } from '@/lib/received-values';
import {
  deleteConversation,
  deleteMessage,
  upsertConversation,
  upsertMessage,
} from '@/services/chat/chat-dao';
import type { ChatMessage } from '@/services/chat/chat-records';
import { listTextsSetAside, setTextAside } from '@/services/chat/tables/set-aside-texts';
import { withUnread } from '@/services/chat/unread';
import { openAccountDb } from '@/state/db/account-db';
import type { AccountDb } from '@/state/db/create-account-db';
import { chat, holding, message, PEER, rowId } from './chat-fixture';
import { createTextsSetAside } from './texts-set-aside';

const now = serverTimeNow();
const ANN = { senderDid: PEER };
const BEN = { senderDid: canonicalDid('b'.repeat(32)) };
const lost = message('d:2', now - 2, { ...ANN, reactions: { me: ['👍'] } });
const others = [message('d:1', now - 3, ANN), message('d:3', now - 1, { fromMe: true })];

let identities = 0;

/**
 * Makes a group's chat without one of its texts: the app took it out, because the group's server
 * seemed to have refused it.
 */
async function setUp(text = lost) {
  const db = await openAccountDb(canonicalDid(String(++identities).padStart(32, '0')));
  const group = chat({ groupId: 'walks', did: NOBODY, messages: [...others] });
  await upsertConversation(db, group, now);
  for (const each of [...others, text]) await upsertMessage(db, 'c1', each, true);
  await setTextAside(db, 'c1', text);
  const state = holding({ ...group, lastReadTs: now - 3, unread: 0 });
  const commands = createTextsSetAside(state, {
    persistable: () => db,
    writeMessage: (id, each, isNew) => void upsertMessage(db, id, each, isNew),
    applyEarly: () => {},
    isForeground: () => true,
  });
  return { db, state, ...commands };
}

const stored = (db: AccountDb) =>
  db.getAllAsync<Pick<ChatMessage, 'id'>>('SELECT id FROM message ORDER BY ts');

test('a text returns once, as it was, in its place, and is not news', async () => {
  const { db, state, returnTexts } = await setUp();
  expect(await stored(db)).toEqual([{ id: 'd:1' }, { id: 'd:3' }]);
  await returnTexts('c1', [rowId('d:2')]);
  await returnTexts('c1', [rowId('d:2')]);
  const [group = chat()] = state.conversations;
  expect(group.messages).toEqual([others[0], lost, others[1]]);
  expect(withUnread(group).unread).toBe(0);
  expect(await stored(db)).toEqual([{ id: 'd:1' }, { id: 'd:2' }, { id: 'd:3' }]);
  expect(await listTextsSetAside(db, 'c1')).toEqual([]);
});

const DAY = 24 * 3_600_000;

interface Case {
  when: string;
  text?: ChatMessage;
  happen?(db: AccountDb): Promise<unknown>;
  left: number;
}

test.each<Case>([
  { when: 'it arrives again', happen: (db) => upsertMessage(db, 'c1', lost, true), left: 0 },
  {
    when: 'another member uses its number',
    happen: (db) => upsertMessage(db, 'c1', { ...lost, ...BEN }, true),
    left: 1,
  },
  {
    when: 'the user deletes it before its return is written',
    happen: (db) => deleteMessage(db, 'c1', lost.id),
    left: 0,
  },
  { when: 'the chat is deleted', happen: (db) => deleteConversation(db, 'c1'), left: 0 },
  { when: 'the chat is emptied', happen: (db) => deleteConversation(db, 'c1', now), left: 0 },
  { when: 'no store can have it any more', text: { ...lost, ts: now - 15 * DAY }, left: 0 },
])('of one text set aside, $left can return when $when', async ({ text, happen, left }) => {
  const { db, returnTexts, state } = await setUp(text);
  await happen?.(db);
  await returnTexts('c1', [rowId('d:2')]);
  expect(state.conversations[0]?.messages).toHaveLength(2 + left);
  expect(await listTextsSetAside(db, 'c1')).toEqual([]);
});
