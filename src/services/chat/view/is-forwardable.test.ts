import { expect, test, vi } from 'vitest';
import type { ChatMessage } from '@/services/chat/chat-records';
import { frameMedia, type MediaFrame } from '@/services/chat/codecs/media-frame';
import { rowId } from '@/services/chat/messages/chat-fixture';
import { isForwardable } from './is-forwardable';

const call = { result: 'missed', mediaType: 'audio', durationMs: 0 } as const;
const ref = { sha256: 'a', ck: 'b', nonce: 'c', size: 1 };
const picture = (fields: object) =>
  frameMedia({ mediaType: 'image', mime: 'image/jpeg', w: 1, h: 1, ...fields } as MediaFrame);

test.each<[string, Partial<ChatMessage>, boolean]>([
  ['a text', {}, true],
  ['an empty text', { text: '' }, false],
  ['a call', { call }, false],
  ['a notice', { system: true }, false],
  ['what nobody can read', { undecryptable: true }, false],
  ['a picture', { text: picture({ ref }) }, true],
  ['a picture that is still on its way', { text: picture({ ref: { ...ref, sha256: '' } }) }, false],
  ['a damaged picture', { text: `${picture({ ref })}}` }, false],
])('%s', (_what, fields, expected) => {
  vi.spyOn(console, 'warn').mockReturnValue();
  expect(isForwardable({ id: rowId('m'), fromMe: true, text: 'hi', ts: 1, ...fields })).toBe(
    expected,
  );
});
