import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { NOBODY } from '@/lib/received-values';
import { rowId } from '@/services/chat/messages/chat-fixture';
import { openAccountDb } from '@/state/db/account-db';
import { stopQueueClock } from '@/state/db/queue-fixture';
import {
  conversationHasMessages,
  cursorOf,
  deleteConversation,
  deleteMessage,
  hasMessage,
  loadCallRecord,
  loadChats,
  loadOlderMessages,
  PAGE,
  peerDidBySenderDevice,
  recentSentFiles,
  replaceMessageRow,
  searchMessages,
  setConversationMutedRow,
  updateCallRecordPreview,
  upsertConversation,
  upsertMessage,
} from './chat-dao';
import type { ChatMessage, Conversation } from './chat-records';
import { frameAlbum, frameMedia } from './codecs/media-frame';

beforeEach(stopQueueClock);
afterEach(() => vi.restoreAllMocks());

let identities = 0;
const openDb = () => openAccountDb(canonicalDid(String(++identities).padStart(32, '0')));

const BEN = canonicalDid('b'.repeat(32));

const chat = (id: string, rest: Partial<Conversation> = {}): Conversation => ({
  ...{ id, kind: 'direct', did: BEN, unread: 0, lastReadTs: 0 },
  ...{ muted: false, messages: [], hasMore: false, ...rest },
});

const text = (id: string, ts: number, rest: Partial<ChatMessage> = {}): ChatMessage => ({
  ...{ id: rowId(id), ts, text: `text ${id}`, fromMe: false },
  ...rest,
});

async function withChat(...messages: ChatMessage[]) {
  const db = await openDb();
  await upsertConversation(db, chat('c'), 1);
  for (const message of messages) await upsertMessage(db, 'c', message);
  const read = async () => (await loadChats(db))[0]?.messages;
  return { db, read };
}

test.each([
  ['its former row', ['draft']],
  ['both rows', ['draft', 'final']],
  ['no row', []],
])('a message that gets its final id with %s there is stored and found once', async (_, ids) => {
  const { db, read } = await withChat(...ids.map((id) => text(id, 1, { text: 'hello' })));
  const sent = text('final', 1, { text: 'hello', status: 'sent' });
  await replaceMessageRow(db, 'c', rowId('draft'), sent);
  expect(await read()).toEqual([sent]);
  expect(await searchMessages(db, 'hello')).toMatchObject([{ id: 'final' }]);
});

const ref = { ck: 'key', nonce: 'nonce', sha256: 'ab', size: 5 };
const video = { ref, mime: 'video/mp4', w: 1, h: 1 };

test('each of many conversations comes with its own messages', async () => {
  const db = await openDb();
  const ids = Array.from({ length: 101 }, (_, index) => `c${index}`);
  for (const id of ids) {
    await upsertConversation(db, chat(id), 1);
    await upsertMessage(db, id, text(`in ${id}`, 1));
  }
  const chats = await loadChats(db);
  expect(chats.map(({ id }) => id).sort()).toEqual(ids.sort());
  for (const { id, messages } of chats) expect(messages).toEqual([text(`in ${id}`, 1)]);
});

test('every member of a message comes back', async () => {
  const full = text('a1:7', 5, {
    ...{ order: { l: 4, c: 1, dev: 'a1', seq: 7 }, senderDid: BEN, senderSignPub: 'ab' },
    ...{ pseudonym: 'Fox', undecryptable: true, error: 'ERR', editedAt: 6 },
    ...{ edits: [{ text: 'old', ts: 5 }], linkPreview: { url: 'https://a.b/' } },
    ...{
      originalText: 'hallo',
      translatedFrom: 'de',
      reactions: { me: ['👍', '🎉'], [BEN]: ['👍'] },
    },
    meeting: { kind: 'ended', hostDid: BEN, durationSec: 3, participants: 2 },
    call: { result: 'missed', mediaType: 'audio', durationMs: 0 },
  });
  const own = text('m1-1', 6, {
    ...{ fromMe: true, text: frameMedia({ ...video, mediaType: 'video' }), status: 'failed' },
    ...{ sentSeq: 0, sentDev: 'a2', mediaSendSeq: 0, mediaUri: 'file:///v.mp4' },
    lookedFor: true,
  });
  const line = text('m1-2', 7, { system: true });
  const { db, read } = await withChat(own, line, full);
  expect(await read()).toEqual([full, own, line]);

  const edited = { ...full, text: 'new', reactions: undefined, ts: 9 };
  await upsertMessage(db, 'c', edited);
  expect((await read())?.[0]).toEqual(edited);
  await deleteMessage(db, 'another', line.id);
  await deleteMessage(db, 'c', own.id);
  expect(await hasMessage(db, own.id)).toBe(false);
  expect(await hasMessage(db, line.id)).toBe(true);
});

test('sources wait with own messages only, and a picture of a message is not kept', async () => {
  const pendingMediaUris = ['file:///1.jpg', 'pending-media/2.jpg'];
  const image = frameAlbum('image', [video, video]);
  const { read } = await withChat(
    text('own', 1, { fromMe: true, text: image, pendingMediaUris }),
    text('theirs', 2, { text: image, pendingMediaUris, mediaUri: 'file:///3.jpg' }),
  );
  const [own, theirs] = (await read()) ?? [];
  expect(own).toMatchObject({ mediaUri: 'file:///1.jpg', mediaUris: pendingMediaUris });
  expect(theirs).toEqual(text('theirs', 2, { text: image }));
});

test('damaged columns cost no more than themselves', async () => {
  const { db, read } = await withChat(text('a', 1), text('b', 2), text('c', 3, { fromMe: true }));
  const set = (id: string, reactions: string, payload: string) =>
    db.runAsync('UPDATE message SET reactions = ?, payload = ? WHERE id = ?', [
      reactions,
      payload,
      id,
    ]);
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  await set('a', '{', '{');
  await set(
    'b',
    '{"me":"👍","x":[1,""],"y":{}}',
    `{"editedAt":"1","edits":[{"text":1}],"mediaUri":"u","call":7,"meeting":{"hostDid":7},
      "linkPreview":{"url":"javascript:1"}}`,
  );
  await set('c', '[]', '{"pendingMediaUris":["file:///1","pending-media/../2"],"mediaSendSeq":-1}');
  expect(await read()).toEqual([
    text('a', 1),
    text('b', 2, { reactions: { me: ['👍'] }, mediaUri: 'u' }),
    text('c', 3, { fromMe: true }),
  ]);
  expect(warn).toHaveBeenCalledOnce();
});

test('pages lead back to the first message, in the order of the screen', async () => {
  const written = Array.from({ length: 2 * PAGE + 1 }, (_, index) => {
    const [l, c] = [Math.floor(index / 40) + 1, index % 40];
    return text(`${index}`, l, c ? { order: { l, c, dev: 'ab', seq: 1 } } : {});
  });
  const { db } = await withChat(...written);
  const [loaded] = await loadChats(db);
  const pages = [loaded?.messages ?? []];
  for (let more = loaded?.hasMore; more; ) {
    const oldest = pages[0]?.[0];
    const page = await loadOlderMessages(db, 'c', cursorOf(oldest ?? text('', 0)));
    pages.unshift(page.messages);
    more = page.hasMore;
  }
  expect(pages.map(({ length }) => length)).toEqual([1, PAGE, PAGE]);
  expect(pages.flat()).toEqual(written);
});

test('a text gets its final id beside one of another own device that has the same', async () => {
  const [id, own] = [`${'ab'.repeat(32)}:1`, { fromMe: true }];
  const { db, read } = await withChat(text(id, 1, own), text('draft', 2, own));
  const sent = text(id, 2, { ...own, text: 'from here' });
  const written = await replaceMessageRow(db, 'c', rowId('draft'), sent);
  expect(await read()).toEqual([text(id, 1, own), { ...sent, id: written }]);
});

test('a message that arrives again changes only what could not be opened', async () => {
  const closed = text('b', 2, { text: '', undecryptable: true });
  const { db, read } = await withChat(text('a', 1, { editedAt: 5 }), closed);
  for (const id of ['a', 'b', 'c']) await upsertMessage(db, 'c', text(id, 3), true);
  expect(await read()).toEqual([text('a', 1, { editedAt: 5 }), text('b', 3), text('c', 3)]);
});

test('a message of one conversation leaves that of another as it was', async () => {
  const { db, read } = await withChat(text('a1:7', 1));
  await upsertConversation(db, chat('group', { kind: 'group', did: NOBODY, groupId: 'g' }), 1);
  await upsertMessage(db, 'group', text('a1:7', 2, { text: 'forged' }));
  expect(await read()).toEqual([text('a1:7', 1)]);
  expect(await conversationHasMessages(db, 'group')).toBe(false);
});

test('conversations come with the latest first, those without messages last', async () => {
  const db = await openDb();
  const group = chat('g', {
    kind: 'privacy',
    did: NOBODY,
    groupId: 'gid',
    name: 'Fans',
    unread: 2,
  });
  await upsertConversation(db, chat('empty', { muted: true }), 1);
  await upsertConversation(db, { ...group, messages: [text('x', 1), text('y', 8)] }, 1);
  await upsertConversation(db, chat('late', { lastReadTs: 4, messages: [text('z', 9)] }), 1);
  expect(await loadChats(db)).toEqual([chat('late', { lastReadTs: 4 }), group, chat('empty')]);

  await setConversationMutedRow(db, 'late', true);
  await upsertConversation(db, chat('late'), 2);
  expect((await loadChats(db)).at(-1)).toMatchObject({ id: 'late', muted: true, hasMore: false });
});

test('deleting a conversation takes its messages out of the search', async () => {
  const { db } = await withChat(text('a', 1, { text: 'needle' }));
  expect(await searchMessages(db, 'needle')).toHaveLength(1);
  await deleteConversation(db, 'c');
  expect(await hasMessage(db, rowId('a'))).toBe(false);
  expect(await searchMessages(db, 'needle')).toEqual([]);
});

test('the preview follows a call while it is the last message', async () => {
  const { db } = await withChat(text('call:1', 1));
  const preview = () =>
    db.getFirstAsync('SELECT last_preview AS text, last_ts AS ts FROM conversation');
  const record = await loadCallRecord(db, rowId('call:1'));
  expect(record).toEqual({ convId: 'c', peerDid: BEN, message: text('call:1', 1) });
  expect(await loadCallRecord(db, rowId('call:2'))).toBeNull();

  await upsertConversation(db, chat('c', { messages: [text('call:1', 1)] }), 1);
  await updateCallRecordPreview(db, 'c', text('call:1', 5, { text: 'ended' }));
  expect(await preview()).toEqual({ text: 'ended', ts: 5 });
  await updateCallRecordPreview(db, 'c', text('call:2', 6));
  expect(await preview()).toEqual({ text: 'ended', ts: 5 });
});

const HANGUL_IN_PIECES = '한글.pdf'.normalize('NFD');

test.each([
  ['  ', []],
  ['ello', ['hello']],
  ['LO', ['hello']],
  ['да', ['Да!']],
  ['%', ['100%']],
  ['_', []],
  ['say "hi"', ['say "hi" now']],
  ['"hi" OR', []],
  ['你好吗', ['你好吗?']],
  ['🎉a', ['🎉a🎉b']],
  // Some systems store such letters as several characters.
  ['한글', [HANGUL_IN_PIECES]],
  ['한글.p', [HANGUL_IN_PIECES]],
])('searching for %j', async (query, found) => {
  const bodies = ['hello', 'Да!', '100%', 'say "hi" now', '你好吗?', '🎉a🎉b', HANGUL_IN_PIECES];
  const { db } = await withChat(
    ...bodies.map((body, index) => text(body, index, { text: body })),
    text('closed', 9, { text: 'hello', undecryptable: true }),
  );
  const ids = (hits: { id: string }[]) => hits.map(({ id }) => id);
  expect(ids(await searchMessages(db, query))).toEqual(found);
  expect(ids(await searchMessages(db, query, 50, 'c'))).toEqual(found);
  expect(await searchMessages(db, query, 50, 'other')).toEqual([]);
});

test.each(['한글', '한글.p'])(
  '%s is also found where an earlier version stored it',
  async (query) => {
    const { db } = await withChat(text('1', 1));
    await db.runAsync('UPDATE message SET search_text = ?', [HANGUL_IN_PIECES]);
    expect(await searchMessages(db, query)).toHaveLength(1);
  },
);

test('files that were sent, and the peer behind a device', async () => {
  const file = (size: number, name?: string) =>
    frameMedia({ ref: { ...ref, size }, mime: 'text/plain', w: 0, h: 0, mediaType: 'file', name });
  const own = { fromMe: true, status: 'sent' as const };
  const { db } = await withChat(
    text('old', 1, { ...own, text: file(1, 'old.txt') }),
    text('new', 2, { ...own, text: file(2) }),
    text('failed', 3, { ...own, status: 'failed', text: file(3) }),
    text('theirs', 4, { text: file(4), order: { l: 4, c: 0, dev: 'd1', seq: 1 } }),
    text('plain', 5, own),
  );
  expect(await recentSentFiles(db)).toEqual([
    { msgId: 'new', payload: file(2), name: 'text/plain', size: 2, mime: 'text/plain', ts: 2 },
    {
      msgId: 'old',
      payload: file(1, 'old.txt'),
      name: 'old.txt',
      size: 1,
      mime: 'text/plain',
      ts: 1,
    },
  ]);
  expect(await recentSentFiles(db, 1)).toHaveLength(1);

  await upsertConversation(db, chat('g', { kind: 'group', did: NOBODY, groupId: 'g' }), 1);
  await upsertMessage(db, 'g', text('later', 9, { order: { l: 9, c: 0, dev: 'd1', seq: 2 } }));
  expect(await peerDidBySenderDevice(db, 'd1')).toBe(BEN);
  expect(await peerDidBySenderDevice(db, 'd2')).toBeNull();
  expect(await peerDidBySenderDevice(db, '')).toBeNull();
});
