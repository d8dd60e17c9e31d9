import { expect, test, vi } from 'vitest';
import { bodyOf, canonicalDid } from '@/lib/did';
import { NOBODY } from '@/lib/received-values';
import * as dao from '@/services/chat/chat-dao';
import type { ChatMessage, Conversation } from '@/services/chat/chat-records';
import { keptChanges } from '@/services/chat/tables/kept-changes';
import { openAccountDb } from '@/state/db/account-db';
import { chat, DEVICE, holding, message, OWN_DEVICE, PEER, rowId } from './chat-fixture';
import { MAX_EARLY_CHANGES } from './early-changes';
import { editorMatchesAuthor, latestEdit, sortEdits } from './edit-order';
import { receiveMessage } from './message-arrival';
import { changeStoredInTurn } from './older-messages';
import { createReceivedChanges } from './received-changes';

const KEY = 'ab'.repeat(32);
const OTHER = canonicalDid('00000000000000000000000000000003');
const warn = vi.spyOn(console, 'warn').mockReturnValue();
vi.spyOn(console, 'log').mockReturnValue();

let identities = 0;

async function setUp(messages: ChatMessage[] = [], rest: Partial<Conversation> = {}) {
  const owner = canonicalDid(String(++identities).padStart(32, 'b'));
  const db = await openAccountDb(owner);
  const state = Object.assign(holding(chat({ messages, ...rest })), { ownerDid: owner });
  await dao.upsertConversation(db, chat(rest), 1);
  const writeMessage = vi.fn(
    (id: string, entry: ChatMessage, isNew?: boolean) =>
      void dao.upsertMessage(db, id, entry, isNew),
  );
  const start = () =>
    createReceivedChanges(state, { writeMessage, accountDid: () => owner, isUnsent: () => false });
  const phone = { current: start() };
  return {
    ...{ owner, db, state, phone, writeMessage },
    first: () => state.conversations[0]?.messages[0],
    receive: (entry: ChatMessage) =>
      receiveMessage(
        state,
        { writeMessage, applyEarly: phone.current.applyEarly, isForeground: () => true },
        'c1',
        entry,
      ),
    async restart() {
      await changeStoredInTurn(async () => {});
      phone.current = start();
      await phone.current.resumeEarlyChanges();
    },
  };
}

const own = (rest: Partial<ChatMessage> = {}) =>
  message(`${OWN_DEVICE}:1`, 1, { fromMe: true, text: 'one', ...rest });
const theirs = (rest: Partial<ChatMessage> = {}) =>
  message(`${DEVICE}:1`, 1, { text: 'one', ...rest });
const group = { kind: 'group', groupId: 'g', did: NOBODY } as const;

test('of several edits the latest one counts, and only the author may edit', async () => {
  const { owner, first, phone, writeMessage } = await setUp([theirs()]);
  const { applyIncomingEditByPeer } = phone.current;
  const { id } = theirs();
  const linkPreview = { url: 'https://example.org' };
  applyIncomingEditByPeer(PEER, id, 'three', 30, { did: PEER });
  applyIncomingEditByPeer(PEER, id, 'two', 20, { did: PEER });
  applyIncomingEditByPeer(PEER, id, 'forged', 40, { did: owner });
  expect(warn).toHaveBeenCalledOnce();
  const edited = { text: 'three', editedAt: 30, edits: [{ text: 'one' }, { text: 'three' }] };
  expect(first()).toMatchObject(edited);

  applyIncomingEditByPeer(PEER, id, 'three', 50, { did: PEER }, linkPreview);
  applyIncomingEditByPeer(PEER, id, 'one', 0, { did: PEER }, { url: 'https://example.com' });
  expect(first()).toMatchObject({ ...edited, linkPreview });
  expect(writeMessage).toHaveBeenCalledTimes(2);
});

test('a change finds its message although somebody else has used its id first', async () => {
  const { id } = theirs();
  const late = theirs({ id: rowId(`${id}~${'ab'.repeat(32)}`), senderDid: PEER });
  const direct = await setUp([late]);
  direct.phone.current.applyIncomingEditByPeer(PEER, id, 'two', 20, { did: PEER });
  direct.phone.current.applyIncomingReaction(PEER, id, PEER, '👍', 'add');
  expect(direct.first()).toMatchObject({ text: 'two', reactions: { [PEER]: ['👍'] } });

  const shared = await setUp([theirs({ senderDid: OTHER }), late], group);
  shared.phone.current.applyIncomingGroupEdit('g', id, 'two', 20, { did: PEER });
  expect(shared.state.conversations[0]?.messages.map(({ text }) => text)).toEqual(['one', 'two']);

  const early = await setUp();
  early.phone.current.applyIncomingEditByPeer(PEER, id, 'two', 20, { did: PEER });
  early.receive(late);
  expect(early.first()?.text).toBe('two');
});

test('nobody makes a message grow without end', async () => {
  const { first, phone } = await setUp([theirs()]);
  const { applyIncomingEditByPeer, applyIncomingReaction } = phone.current;
  const { id } = theirs();
  for (let round = 1; round <= 50; round += 1) {
    applyIncomingEditByPeer(PEER, id, `text ${round}`, round, { did: PEER });
    applyIncomingReaction(PEER, id, PEER, String.fromCodePoint(0x1f600 + round), 'add');
  }
  applyIncomingReaction(PEER, id, PEER, 'agreed, 100 €', 'add');
  applyIncomingReaction(PEER, id, bodyOf(PEER), '\u{1f632}', 'add');
  const { text, edits = [], reactions = {} } = first() ?? {};
  expect([text, edits.length, edits[0]?.text]).toEqual(['text 50', 21, 'one']);
  expect(Object.keys(reactions)).toEqual([PEER]);
  expect(reactions[PEER]).toHaveLength(20);
  expect(reactions[PEER]?.at(-1)).toBe('\u{1f632}');
});

test('two edits of the same moment end in the same text everywhere', async () => {
  for (const order of [
    ['a', 'b'],
    ['b', 'a'],
  ]) {
    const { first, phone } = await setUp([theirs()]);
    for (const text of order) {
      phone.current.applyIncomingEditByPeer(PEER, theirs().id, text, 10, { did: PEER });
    }
    expect(first()?.text).toBe('b');
  }
});

test('a group hears the edits of the own other devices, and those of this one again', async () => {
  const { first, phone, writeMessage } = await setUp([own()], group);
  const { applyIncomingGroupEdit } = phone.current;
  const editor = { deviceHex: 'e2'.repeat(16) };
  applyIncomingGroupEdit('g', own().id, 'two', 20, editor);
  applyIncomingGroupEdit('g', own().id, 'two', 20, editor);
  expect(first()).toMatchObject({ text: 'two', editedAt: 20 });
  expect(writeMessage).toHaveBeenCalledOnce();
});

test('in a private group the signing key is the author', async () => {
  const by = (id: string) => message(id, 1, { text: 'one', senderSignPub: KEY });
  const messages = [by(`${KEY}:1`), by(`${KEY}:2`), by(`${KEY}:2~ff`)];
  const { first, phone, writeMessage } = await setUp(messages, { ...group, kind: 'privacy' });
  const { applyIncomingGroupEdit, applyIncomingGroupReaction } = phone.current;
  const editor = (deviceHex: string) => ({ deviceHex, privacy: true });
  applyIncomingGroupEdit('g', rowId(`${KEY}:1`), 'forged', 10, editor('cd'.repeat(32)));
  expect(first()?.text).toBe('one');
  applyIncomingGroupEdit('g', rowId(`${KEY}:1`), 'two', 10, editor(KEY.toUpperCase()));
  expect(first()?.text).toBe('two');

  // Two messages share this id, so it is unclear which one is meant.
  applyIncomingGroupEdit('g', rowId(`${KEY}:2`), 'two', 10, editor(KEY));
  applyIncomingGroupReaction('g', rowId(`${KEY}:2`), KEY, '👍', 'add');
  expect(writeMessage).toHaveBeenCalledOnce();
  applyIncomingGroupReaction('g', rowId(`${KEY}:1`), KEY, '👍', 'add');
  expect(first()?.reactions).toEqual({ [KEY]: ['👍'] });
});

test('what comes before its message waits for it, over a restart too', async () => {
  const { first, phone, receive, restart } = await setUp();
  const { id } = theirs();
  const { applyIncomingEditByPeer, applyIncomingReaction } = phone.current;
  applyIncomingReaction(PEER, id, PEER, '👍', 'add');
  applyIncomingReaction(PEER, id, PEER, '🎉', 'add');
  applyIncomingReaction(PEER, id, PEER, '🎉', 'remove');
  applyIncomingEditByPeer(PEER, id, 'three', 30, { did: PEER });
  applyIncomingEditByPeer(PEER, id, 'two', 20, { did: PEER });
  applyIncomingEditByPeer(PEER, id, 'forged', 40, { did: OTHER });
  // The edits and reactions above still wait, because this message can't be decrypted yet.
  receive(theirs({ text: '', undecryptable: true }));
  applyIncomingReaction(PEER, id, 'me', '👀', 'add');
  expect(first()).not.toHaveProperty('reactions');

  await restart();
  receive(theirs());
  const changed = { text: 'three', reactions: { [PEER]: ['👍'], me: ['👀'] } };
  expect(first()).toMatchObject(changed);
  phone.current.applyIncomingReaction(PEER, id, PEER, '👍', 'remove');
  await restart();
  expect(first()?.reactions).toEqual({ me: ['👀'] });
});

test('a reaction to an own text waits until the text has its final id', async () => {
  const { state, first, phone } = await setUp([own({ id: rowId('m1-1'), status: 'sending' })]);
  phone.current.applyIncomingReaction(PEER, own().id, PEER, '👍', 'add');
  state.replace('c1', (entry) => ({ ...entry, messages: [own({ status: 'sent' })] }));
  phone.current.applyEarly('c1', own().id);
  expect(first()?.reactions).toEqual({ [PEER]: ['👍'] });
});

test('it also waits where there is no conversation yet, and for messages that only the database has', async () => {
  const { db, state, phone, receive, restart } = await setUp();
  const [conversation = chat()] = state.conversations;
  state.conversations = [];
  phone.current.applyIncomingReaction(PEER, theirs().id, PEER, '👍', 'add');
  phone.current.applyIncomingGroupReaction('g', rowId('other'), PEER, '👍', 'add');
  // The app ended before the reaction was applied, so the next start finds the message and the
  // waiting reaction.
  await dao.upsertMessage(db, 'c1', theirs());
  state.conversations = [{ ...conversation, messages: [message('new', 9)], hasMore: true }];
  await restart();
  const stored = async () => (await dao.loadChats(db))[0]?.messages;
  await vi.waitFor(async () =>
    expect(await stored()).toMatchObject([{ reactions: { [PEER]: ['👍'] } }]),
  );

  // This message is too old for the page in memory.
  const old = message(`${DEVICE}:0`, 0);
  phone.current.applyIncomingReaction(PEER, old.id, PEER, '👍', 'add');
  receive(old);
  await vi.waitFor(async () =>
    expect(await stored()).toMatchObject([{ reactions: { [PEER]: ['👍'] } }, {}]),
  );
});

test('whoever invents messages takes no place from others', async () => {
  const { owner, first, phone, receive, restart } = await setUp();
  phone.current.applyIncomingReaction(PEER, theirs().id, PEER, '👍', 'add');
  for (let seq = 0; seq < MAX_EARLY_CHANGES + 10; seq += 1) {
    phone.current.applyIncomingReaction(OTHER, rowId(`${DEVICE}:${seq}`), OTHER, '👍', 'add');
  }
  const long = 'x'.repeat(500_000);
  for (let seq = 0; seq < 10; seq += 1) {
    phone.current.applyIncomingEditByPeer(OTHER, rowId(`${DEVICE}:${seq}`), long, 1, {
      did: OTHER,
    });
  }
  await restart();
  const waiting = await keptChanges.early(owner);
  expect(waiting.reduce((sum, { change }) => sum + change.length, 0)).toBeLessThan(4_100_000);
  receive(theirs());
  expect(first()?.reactions).toEqual({ [PEER]: ['👍'] });
});

test('a change that an older version has kept for an endless name is gone after a start', async () => {
  const { owner, restart } = await setUp();
  const kept = { chat: 'c', change: '{}', keptAt: Date.now() };
  await keptChanges.putEarly(owner, { ...kept, id: rowId('eyJ-'.repeat(35_000)) });
  await keptChanges.putEarly(owner, { ...kept, id: theirs().id });
  await restart();
  expect((await keptChanges.early(owner)).map(({ id }) => id)).toEqual([theirs().id]);
});

test('edits are sorted by clock, then by time', () => {
  const edit = (l: number, c: number, ts: number, name = '') => ({ hlc: { l, c }, ts, name });
  const edits = [
    edit(2, 0, 1, 'a'),
    edit(1, 1, 9),
    edit(2, 0, 1, 'b'),
    edit(1, 0, 9),
    edit(1, 1, 8),
  ];
  expect(sortEdits(edits)).toEqual([edits[3], edits[4], edits[1], edits[0], edits[2]]);
  expect(latestEdit(edits)).toBe(edits[0]);
  expect(latestEdit([])).toBeNull();
  expect(editorMatchesAuthor({ editorDid: PEER, authorDid: canonicalDid(PEER.slice(7)) })).toBe(
    true,
  );
  expect(editorMatchesAuthor({ editorDeviceHex: KEY, authorDeviceHex: KEY })).toBe(false);
  expect(editorMatchesAuthor({ privacy: true })).toBe(false);
});
