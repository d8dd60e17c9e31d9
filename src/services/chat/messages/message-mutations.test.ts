import { expect, test, vi } from 'vitest';
import type { ChatMessage, Conversation } from '@/services/chat/chat-records';
import type { LinkPreview } from '@/services/chat/link-preview';
import { chat, DEVICE, holding, message, OWN_DEVICE, OWNER, PEER } from './chat-fixture';
import { editorMatchesAuthor, latestEdit, sortEdits } from './edit-order';
import { createMessageMutations } from './message-mutations';

const KEY = 'ab'.repeat(32);
const warn = vi.spyOn(console, 'warn').mockReturnValue();

function setUp(messages: ChatMessage[], rest: Partial<Conversation> = {}) {
  const state = holding(chat({ messages, ...rest }));
  const sendEdit = vi.fn(async () => {});
  const passReaction = vi.fn(async () => {});
  const ports = {
    accountDid: () => OWNER,
    writeMessage: vi.fn(),
    editSender: vi.fn<() => typeof sendEdit | null>(() => sendEdit),
    reactionSender: () => passReaction,
    applyReactionLocal: vi.fn(),
    fetchLinkPreview: vi.fn(async (url: string): Promise<LinkPreview | null> => ({ url })),
  };
  const first = () => state.conversations[0]?.messages[0];
  const operations = createMessageMutations(state, ports);
  return { ports, sendEdit, passReaction, first, ...operations };
}

const own = (rest: Partial<ChatMessage> = {}) =>
  message(`${OWN_DEVICE}:1`, 1, { fromMe: true, text: 'one', ...rest });
const theirs = (rest: Partial<ChatMessage> = {}) =>
  message(`${DEVICE}:1`, 1, { text: 'one', ...rest });
const group = { kind: 'group', groupId: 'g', did: '' } as const;

test('an own message can be edited, and keeps what it said', () => {
  const { first, editMessage, sendEdit, ports } = setUp([own(), theirs()]);
  const { id } = own();
  expect(editMessage('c1', id, ' one ')).toBe(false);
  expect(editMessage('c1', id, '  ')).toBe(false);
  expect(editMessage('c1', theirs().id, 'mine now')).toBe(false);
  expect(editMessage('c1', id, ' two ')).toBe(true);
  ports.editSender.mockReturnValueOnce(null);
  expect(editMessage('c1', id, 'three')).toBe(true);
  expect(first()).toMatchObject({
    text: 'three',
    edits: [{ text: 'one', ts: 1 }, { text: 'two' }, { text: 'three' }],
  });
  const clock = { l: 1, c: 0 };
  expect(sendEdit.mock.calls).toEqual([[{ peerDid: PEER }, id, 'two', clock, undefined]]);
});

const targets: [string, Partial<Conversation>, object, object | undefined][] = [
  ['group', group, { groupId: 'g' }, { l: 1, c: 0 }],
  ['private group', { ...group, kind: 'privacy' }, { privacyGroupId: 'g' }, undefined],
];

test.each(targets)('edits and reactions go to the %s', (_name, rest, target, clock) => {
  const { editMessage, sendReaction, sendEdit, passReaction } = setUp([own()], rest);
  editMessage('c1', own().id, 'two');
  sendReaction('c1', own().id, '👍');
  expect(sendEdit.mock.calls).toEqual([[target, own().id, 'two', clock, undefined]]);
  expect(passReaction.mock.calls).toEqual([[target, own().id, '👍', 'add']]);
});

test('a second reaction with the same emoji takes it away', () => {
  const { sendReaction, ports } = setUp([own(), theirs({ reactions: { me: ['👍'] } })]);
  expect(sendReaction('c1', own().id, '👍')).toBe(true);
  expect(sendReaction('c1', theirs().id, '👍')).toBe(false);
  expect(sendReaction('c1', 'gone', '👍')).toBe(false);
  expect(ports.applyReactionLocal.mock.calls).toEqual([
    ['c1', own().id, 'me', '👍', 'add'],
    ['c1', theirs().id, 'me', '👍', 'remove'],
  ]);
});

test('of several edits the latest one counts, and only the author may edit', () => {
  const { first, applyIncomingEditByPeer, ports } = setUp([theirs()]);
  const { id } = theirs();
  const linkPreview = { url: 'https://example.org' };
  applyIncomingEditByPeer(PEER, id, 'three', 30, { did: PEER });
  applyIncomingEditByPeer(PEER, id, 'two', 20, { did: PEER });
  applyIncomingEditByPeer(PEER, id, 'forged', 40, { did: OWNER });
  applyIncomingEditByPeer(PEER, 'gone', 'two', 40, { did: PEER });
  expect(warn).toHaveBeenCalledOnce();
  const edited = { text: 'three', editedAt: 30, edits: [{ text: 'one' }, { text: 'three' }] };
  expect(first()).toMatchObject(edited);

  applyIncomingEditByPeer(PEER, id, 'three', 50, { did: PEER }, linkPreview);
  expect(first()).toMatchObject({ ...edited, linkPreview });
  expect(ports.writeMessage).toHaveBeenCalledTimes(2);
});

test('a group hears the edits of the own other devices, and those of this one again', () => {
  const { first, applyIncomingGroupEdit } = setUp([own()], group);
  const editor = { deviceHex: 'e2'.repeat(16) };
  applyIncomingGroupEdit('g', own().id, 'one', 10, editor);
  expect(first()).not.toHaveProperty('edits');
  applyIncomingGroupEdit('g', own().id, 'two', 20, editor);
  applyIncomingGroupEdit('g', own().id, 'two', 30, editor);
  expect(first()).toMatchObject({ text: 'two', editedAt: 20 });
});

test('in a private group the signing key is the author', () => {
  const by = (id: string) => message(id, 1, { text: 'one', senderSignPub: KEY });
  const messages = [by(`${KEY}:1`), by(`${KEY}:2`), by(`${KEY}:2~ff`)];
  const { first, ports, ...operations } = setUp(messages, { ...group, kind: 'privacy' });
  const editor = (deviceHex: string) => ({ deviceHex, privacy: true });
  operations.applyIncomingGroupEdit('g', `${KEY}:1`, 'forged', 10, editor('cd'.repeat(32)));
  expect(first()?.text).toBe('one');
  operations.applyIncomingGroupEdit('g', `${KEY}:1`, 'two', 10, editor(KEY.toUpperCase()));
  expect(first()?.text).toBe('two');

  // Two messages have this id, so nobody knows which one is meant.
  operations.applyIncomingGroupEdit('g', `${KEY}:2`, 'two', 10, editor(KEY));
  operations.applyIncomingGroupReaction('g', `${KEY}:2`, KEY, '👍', 'add');
  expect(ports.writeMessage).toHaveBeenCalledOnce();
  expect(ports.applyReactionLocal).not.toHaveBeenCalled();
  operations.applyIncomingGroupReaction('g', `${KEY}:1`, KEY, '👍', 'add');
  expect(ports.applyReactionLocal).toHaveBeenCalledOnce();
});

test('the first link of a text gets a card, here and at the peer', async () => {
  const { first, schedulePreview, sendEdit, ports } = setUp([own({ text: 'edited since' })]);
  const text = 'see https://example.org/page and more';
  schedulePreview('c1', own().id, 'no link');
  ports.fetchLinkPreview.mockResolvedValueOnce(null);
  schedulePreview('c1', own().id, text);
  await vi.waitFor(() => expect(ports.fetchLinkPreview).toHaveBeenCalledOnce());
  schedulePreview('c1', own().id, text);
  await vi.waitFor(() => expect(sendEdit).toHaveBeenCalledOnce());
  const linkPreview = { url: 'https://example.org/page' };
  const clock = { l: 1, c: 0 };
  expect(sendEdit).toHaveBeenCalledWith(
    ...[{ peerDid: PEER }, own().id, 'edited since', clock, linkPreview],
  );
  expect(first()).toMatchObject({ linkPreview });
  expect(first()).not.toHaveProperty('editedAt');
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
  expect(editorMatchesAuthor({ editorDid: PEER, authorDid: PEER.slice(7) })).toBe(true);
  expect(editorMatchesAuthor({ editorDeviceHex: KEY, authorDeviceHex: KEY })).toBe(false);
  expect(editorMatchesAuthor({ privacy: true })).toBe(false);
});
