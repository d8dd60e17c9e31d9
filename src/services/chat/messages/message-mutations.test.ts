import { expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { NOBODY } from '@/lib/received-values';
import * as dao from '@/services/chat/chat-dao';
import type { ChatMessage, Conversation } from '@/services/chat/chat-records';
import { frameReply } from '@/services/chat/codecs/reply';
import type { LinkPreview } from '@/services/chat/link-preview';
import { openAccountDb } from '@/state/db/account-db';
import { chat, DEVICE, holding, message, OWN_DEVICE, PEER, rowId } from './chat-fixture';
import { createMessageMutations } from './message-mutations';
import { createReceivedChanges } from './received-changes';

const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;

vi.spyOn(console, 'warn').mockReturnValue();
vi.spyOn(console, 'log').mockReturnValue();

const own = (rest: Partial<ChatMessage> = {}) =>
  message(`${OWN_DEVICE}:1`, 1, { fromMe: true, text: 'one', ...rest });
const theirs = (rest: Partial<ChatMessage> = {}) =>
  message(`${DEVICE}:1`, 1, { text: 'one', ...rest });
const group = { kind: 'group', groupId: 'g', did: NOBODY } as const;

let identities = 0;

/**
 * A phone with one conversation. `sent` lists the edits and reactions that it sends to others.
 * While `relay.isReady` is false, it can't send any.
 */
async function setUp(messages: ChatMessage[], rest: Partial<Conversation> = {}) {
  const owner = canonicalDid(String(++identities).padStart(32, 'a'));
  const db = await openAccountDb(owner);
  await dao.upsertConversation(db, chat(rest), 1);
  await dao.upsertMessages(db, 'c1', messages, true);
  const state = Object.assign(holding(chat({ messages, ...rest })), { ownerDid: owner });
  const sent: unknown[][] = [];
  const relay = { failure: null as string | null, isReady: true, tries: 0 };
  const send = async (...told: unknown[]) => {
    relay.tries += 1;
    if (relay.failure) throw new Error(relay.failure);
    sent.push(told);
  };
  const lent = () => (relay.isReady ? send : null);
  const writeMessage = vi.fn();
  const changes = createReceivedChanges(state, {
    ...{ writeMessage, accountDid: () => owner },
    isUnsent: (change) => phone.current.isUnsent(change),
  });
  const ports = {
    ...{ writeMessage, applyReactionLocal: changes.applyReactionLocal },
    ...{ editSender: lent, reactionSender: lent, appendSystemMessage: vi.fn() },
    fetchLinkPreview: vi.fn(async (url: string): Promise<LinkPreview | null> => ({ url })),
  };
  const start = () => createMessageMutations(state, ports);
  const phone = { current: start() };
  return {
    ...{ state, relay, sent, ports, changes, phone, owner },
    first: () => state.conversations[0]?.messages[0],
    async restart() {
      phone.current.stopUnsentChanges();
      phone.current = start();
      await phone.current.resumeUnsentChanges();
    },
  };
}

test('an own message can be edited, and keeps what it said', async () => {
  const { first, phone, sent } = await setUp([own(), theirs()]);
  const { editMessage } = phone.current;
  const { id } = own();
  expect(editMessage('c1', id, ' one ')).toBe(false);
  expect(editMessage('c1', id, '  ')).toBe(false);
  expect(editMessage('c1', theirs().id, 'mine now')).toBe(false);
  expect(editMessage('c1', id, ' two ')).toBe(true);
  expect(editMessage('c1', id, 'three')).toBe(true);
  expect(first()).toMatchObject({
    text: 'three',
    edits: [{ text: 'one', ts: 1 }, { text: 'two' }, { text: 'three' }],
  });
  const clock = { l: 1, c: 0 };
  const told = () => sent.at(-1);
  await vi.waitFor(() =>
    expect(told()).toEqual([{ peerDid: PEER }, id, 'three', clock, undefined, first()?.editedAt]),
  );
});

const targets: [string, Partial<Conversation>, object, object | undefined][] = [
  ['group', group, { groupId: 'g' }, { l: 1, c: 0 }],
  ['private group', { ...group, kind: 'privacy' }, { privacyGroupId: 'g' }, undefined],
];

test.each(targets)('edits and reactions go to the %s', async (_name, rest, target, clock) => {
  const { phone, sent } = await setUp([own()], rest);
  phone.current.editMessage('c1', own().id, 'two');
  phone.current.sendReaction('c1', own().id, '👍');
  await vi.waitFor(() => expect(sent).toHaveLength(2));
  expect(sent).toEqual([
    [target, own().id, 'two', clock, undefined, expect.any(Number)],
    [target, own().id, '👍', 'add'],
  ]);
});

test('a second reaction with the same emoji takes it away', async () => {
  const { phone, state } = await setUp([own(), theirs({ reactions: { me: ['👍'] } })]);
  const { sendReaction } = phone.current;
  expect(sendReaction('c1', own().id, '👍')).toBe(true);
  expect(sendReaction('c1', theirs().id, '👍')).toBe(false);
  expect(sendReaction('c1', rowId('gone'), '👍')).toBe(false);
  const reactions = state.conversations[0]?.messages.map((entry) => entry.reactions);
  expect(reactions).toEqual([{ me: ['👍'] }, undefined]);
});

test('a reaction that is taken back at once stays away, though the group gives it back', async () => {
  const { phone, sent, changes, first } = await setUp([own()], group);
  const { id } = own();
  phone.current.sendReaction('c1', id, '👍');
  phone.current.sendReaction('c1', id, '👍');
  changes.applyIncomingGroupReaction('g', id, 'me', '👍', 'add');
  await vi.waitFor(() => expect(sent).toHaveLength(2));
  expect(sent.at(-1)).toEqual([{ groupId: 'g' }, id, '👍', 'remove']);
  expect(first()?.reactions).toBeUndefined();
});

test('what could not be sent goes out later, over a restart too, and only as it is by then', async () => {
  const { phone, relay, sent, first, restart } = await setUp([own()]);
  const { id } = own();
  relay.failure = 'offline';
  phone.current.editMessage('c1', id, 'two');
  phone.current.sendReaction('c1', id, '👍');
  phone.current.sendReaction('c1', id, '🎉');
  phone.current.sendReaction('c1', id, '🎉');
  phone.current.editMessage('c1', id, 'three');
  await restart();
  expect(sent).toEqual([]);

  relay.failure = null;
  await phone.current.sendUnsentChanges();
  expect(sent).toHaveLength(3);
  expect(sent).toEqual(
    expect.arrayContaining([
      [{ peerDid: PEER }, id, 'three', { l: 1, c: 0 }, undefined, first()?.editedAt],
      [{ peerDid: PEER }, id, '👍', 'add'],
      [{ peerDid: PEER }, id, '🎉', 'remove'],
    ]),
  );
  await restart();
  expect(sent).toHaveLength(3);
});

test('a change waits for the relay, and for the final id of its message', async () => {
  const sending = own({ id: rowId('m1-1'), status: 'sending' });
  const { phone, relay, sent, state } = await setUp([sending, theirs()]);
  relay.isReady = false;
  phone.current.sendReaction('c1', theirs().id, '👍');
  phone.current.sendReaction('c1', sending.id, '👍');
  await phone.current.sendUnsentChanges();
  relay.isReady = true;
  await phone.current.sendUnsentChanges();
  expect(sent).toEqual([[{ peerDid: PEER }, theirs().id, '👍', 'add']]);

  const { id } = own();
  const confirm = (entry: ChatMessage) => (entry.id === sending.id ? { ...entry, id } : entry);
  state.replace('c1', (entry) => ({ ...entry, messages: entry.messages.map(confirm) }));
  phone.current.renameUnsent(sending.id, id);
  await vi.waitFor(() => expect(sent.at(-1)).toEqual([{ peerDid: PEER }, id, '👍', 'add']));
});

test.each([
  { why: 'is refused', failure: 'ERR_DID_REVOKED', lateMs: 0 },
  { why: 'found no way for a day', failure: 'offline', lateMs: DAY },
])('what $why is taken back, and people are told', async ({ failure, lateMs }) => {
  const edited = {
    text: 'two',
    editedAt: 5,
    edits: [
      { text: 'one', ts: 1 },
      { text: 'two', ts: 5 },
    ],
  };
  const { phone, relay, state, ports } = await setUp([own(edited), theirs()]);
  vi.useFakeTimers();
  relay.failure = 'offline';
  phone.current.editMessage('c1', own().id, 'three');
  phone.current.editMessage('c1', own().id, 'four');
  phone.current.sendReaction('c1', theirs().id, '👍');
  await vi.advanceTimersByTimeAsync(10 * MINUTE);
  expect(state.conversations[0]?.messages[0]?.text).toBe('four');
  relay.failure = failure;
  await vi.advanceTimersByTimeAsync(lateMs + 15 * MINUTE);
  vi.useRealTimers();
  expect(state.conversations[0]?.messages).toEqual([own(edited), theirs()]);
  expect(ports.appendSystemMessage).toHaveBeenCalledTimes(2);
  // The changes mustn't be sent again too often: each attempt is encrypted as a new message, and a
  // receiver that misses too many can't decrypt later ones.
  expect(relay.tries).toBeLessThan(250);
});

test('an edit that is taken back leaves a later one of another own device alone', async () => {
  const { phone, relay, first, changes, owner } = await setUp([own()]);
  relay.failure = 'offline';
  phone.current.editMessage('c1', own().id, 'two');
  const later = (first()?.editedAt ?? 0) + 1;
  changes.applyIncomingEditByPeer(PEER, own().id, 'three', later, { did: owner });
  relay.failure = 'ERR_DID_REVOKED';
  await phone.current.sendUnsentChanges();
  expect(first()?.text).toBe('three');
});

test('the first link of a text gets a card, here and at the peer', async () => {
  const { first, phone, sent, ports } = await setUp([own({ text: 'one' })]);
  const { schedulePreview } = phone.current;
  const text = 'see https://example.org/page and more';
  schedulePreview('c1', own().id, 'no link');
  const quote = { id: theirs().id, sender: PEER, digest: 'https://example.org/theirs' };
  schedulePreview('c1', own().id, frameReply('no link of mine', quote));
  ports.fetchLinkPreview.mockResolvedValueOnce(null);
  schedulePreview('c1', own().id, text);
  await vi.waitFor(() => expect(ports.fetchLinkPreview).toHaveBeenCalledOnce());
  schedulePreview('c1', own().id, text);
  await vi.waitFor(() => expect(sent).toHaveLength(1));
  const linkPreview = { url: 'https://example.org/page' };
  // The last value is the time of the edit. It is 0, because only the link's preview is new: with a
  // real time, this could undo edits from other devices.
  expect(sent).toEqual([[{ peerDid: PEER }, own().id, 'one', { l: 1, c: 0 }, linkPreview, 0]]);
  expect(first()).toMatchObject({ linkPreview });
  expect(first()).not.toHaveProperty('editedAt');
});
