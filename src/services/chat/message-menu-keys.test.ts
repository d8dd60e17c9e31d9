import { expect, test } from 'vitest';
import type { ChatMessage } from './chat-records';
import { frameContactCard } from './codecs/cards';
import { frameReply } from './codecs/reply';
import { canReactTo, messageMenuKeys } from './message-menu-keys';

const THEIRS = ['reply', 'copy', 'fwd', 'translate', 'sel', 'del'];
const MINE = ['reply', 'copy', 'fwd', 'translate', 'edit', 'sel', 'del'];
const reply = frameReply('好', { id: 'a:1', sender: '', digest: '' });
const call = { result: 'missed', mediaType: 'audio', durationMs: 0 } as const;

test.each<[string, Partial<ChatMessage>, string[]]>([
  ['an own text', {}, MINE],
  ['an own reply', { text: reply }, MINE],
  ['a received text', { fromMe: false }, THEIRS],
  ['an own text on its way', { id: 'm1736-1' }, THEIRS],
  ['the second text under one number', { id: 'ab:3~cd' }, THEIRS],
  ['an own card', { text: frameContactCard({ did: 'd' }) }, THEIRS],
  ['nothing', { text: '' }, ['del']],
  ['a call', { call }, ['del']],
  ['a notice', { system: true }, ['del']],
  ['what can’t be decrypted', { undecryptable: true }, ['del']],
])('%s', (_name, message, keys) => {
  const text = { id: 'ab:3', fromMe: true, text: '你好', ts: 1 };
  expect(messageMenuKeys({ ...text, ...message })).toEqual(keys);
});

test('only what can show a reaction is offered one', () => {
  const text = { id: 'ab:3', fromMe: false, text: '你好', ts: 1 };
  expect(canReactTo(text)).toBe(true);
  const others = [{ id: 'ab:3~cd' }, { call }, { undecryptable: true }];
  for (const other of others) expect(canReactTo({ ...text, ...other })).toBe(false);
});
