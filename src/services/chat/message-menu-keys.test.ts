import { expect, test } from 'vitest';
import { canonicalDid } from '@/lib/did';
import type { ChatMessage } from './chat-records';
import { frameContactCard } from './codecs/cards';
import { frameReply } from './codecs/reply';
import { canReactTo, messageMenuKeys } from './message-menu-keys';
import { chat, rowId } from './messages/chat-fixture';

const THEIRS = ['reply', 'copy', 'fwd', 'translate', 'sel', 'del'];
const MINE = ['reply', 'copy', 'fwd', 'translate', 'edit', 'sel', 'del'];
const reply = frameReply('好', { id: rowId('a:1'), sender: '', digest: '' });
const call = { result: 'missed', mediaType: 'audio', durationMs: 0 } as const;

test.each<[string, Partial<ChatMessage>, string[]]>([
  ['an own text', {}, MINE],
  ['an own reply', { text: reply }, MINE],
  ['a received text', { fromMe: false }, THEIRS],
  ['an own text on its way', { id: rowId('m1736-1') }, THEIRS],
  ['the second text under one number', { id: rowId('ab:3~cd') }, MINE],
  ['an own card', { text: frameContactCard({ did: canonicalDid('d'.repeat(32)) }) }, THEIRS],
  ['nothing', { text: '' }, ['del']],
  ['a call', { call }, ['del']],
  ['a notice', { system: true }, ['del']],
  ['what can’t be decrypted', { undecryptable: true }, ['del']],
])('%s', (_name, message, keys) => {
  const text = { id: rowId('ab:3'), fromMe: true, text: '你好', ts: 1 };
  expect(messageMenuKeys({ ...text, ...message })).toEqual(keys);
});

test('of two texts under one number, neither can be changed', () => {
  const text = { id: rowId('ab:3'), fromMe: true, text: '你好', ts: 1 };
  const messages = [text, { ...text, id: rowId('ab:3~cd') }, { ...text, id: rowId('ab:4') }];
  const group = chat({ kind: 'privacy', groupId: 'g', messages });
  expect(messages.map((message) => messageMenuKeys(message, group))).toEqual([
    THEIRS,
    THEIRS,
    MINE,
  ]);
  expect(messages.map((message) => canReactTo(message, group))).toEqual([false, false, true]);
});

test('only what can show a reaction is offered one', () => {
  const text = { id: rowId('ab:3'), fromMe: false, text: '你好', ts: 1 };
  expect(canReactTo(text)).toBe(true);
  for (const other of [{ call }, { undecryptable: true }])
    expect(canReactTo({ ...text, ...other })).toBe(false);
});
