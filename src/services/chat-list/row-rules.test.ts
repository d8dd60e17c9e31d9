import { expect, test } from 'vitest';
import type { ChatMessage } from '@/services/chat/chat-records';
import { frameMedia } from '@/services/chat/codecs/media-frame';
import { frameMention, MENTION_ALL } from '@/services/chat/codecs/mentions';
import { rowId } from '@/services/chat/messages/chat-fixture';
import { previewFor } from './draft-preview';
import { hasUnsent, lastMessageText, mentionTargetOf, showRowReadReceipt } from './row-rules';

const ME = `did:zq:${'a'.repeat(32)}`;

const message = (fields: Partial<ChatMessage>): ChatMessage => ({
  ...{ id: rowId('m'), fromMe: false, text: 'hi', ts: 1000 },
  ...fields,
});

const mentioning = (id: string, did: string, fields: Partial<ChatMessage> = {}) =>
  message({ id: rowId(id), text: frameMention('@x', [{ did, start: 0, end: 2 }]), ...fields });

test('leads to the newest unread mention', () => {
  const messages = [
    mentioning('read', ME, { ts: 1 }),
    mentioning('all', MENTION_ALL),
    mentioning('me', ME),
    mentioning('other', `did:zq:${'b'.repeat(32)}`),
    mentioning('own', ME, { fromMe: true }),
    mentioning('notice', ME, { system: true }),
  ];
  expect(mentionTargetOf({ messages, lastReadTs: 1 }, ME)).toBe('me');
  expect(mentionTargetOf({ messages: messages.slice(0, 2), lastReadTs: 1 }, ME)).toBe('all');
  expect(mentionTargetOf({ messages, lastReadTs: 1000 }, ME)).toBeNull();
  expect(mentionTargetOf({ messages }, null)).toBeNull();
  const before = { messages: [message({})], unreadBefore: 30, mentionsBefore: messages };
  expect(mentionTargetOf({ ...before, lastReadTs: 1 }, ME)).toBe('me');
  expect(mentionTargetOf({ ...before, lastReadTs: 1000 }, ME)).toBeNull();
});

test('a draft comes before a mention', () => {
  const draft = { text: 'later', updatedAt: 1 };
  expect(previewFor(draft, 'hi', true)).toMatchObject({ text: 'later', prefixKind: 'draft' });
  expect(previewFor({ ...draft, text: ' ' }, 'hi', true).prefixKind).toBe('mention');
  expect(previewFor(undefined, 'hi')).toEqual({ text: 'hi' });
});

test('ticks belong to an own message that was read and still shows', () => {
  const read = message({ fromMe: true, status: 'read' });
  expect(showRowReadReceipt(read, false)).toBe(true);
  expect(showRowReadReceipt(read, true)).toBe(false);
  expect(showRowReadReceipt({ ...read, status: 'delivered' }, false)).toBe(false);
  expect(showRowReadReceipt({ ...read, system: true }, false)).toBe(false);
});

test('a chat tells that something was given up until it is sent after all', () => {
  const picture = message({ fromMe: true, status: 'failed' });
  const text = message({ id: rowId('later'), fromMe: true, status: 'read' });
  expect(hasUnsent({ messages: [picture, text, message({})] })).toBe(true);
  expect(hasUnsent({ messages: [{ ...picture, status: 'sending' }, text] })).toBe(false);
});

test("translates the app's labels of media, but no captions", () => {
  const ref = { ck: `${'k'.repeat(43)}=`, nonce: 'n'.repeat(32), sha256: 'a'.repeat(64), size: 5 };
  const media = (fields: object) =>
    message({ text: frameMedia({ mediaType: 'image', mime: 'image/jpeg', ref, ...fields }) });
  const shown = (last?: ChatMessage) => lastMessageText(last, (text) => `<${text}>`);
  expect(shown(media({}))).toBe('<图片>');
  expect(shown(media({ caption: '图片集' }))).toBe('图片集');
  expect(shown(media({ mediaType: 'voice', mime: 'audio/m4a', durationMs: 5000 }))).toBe(
    '<语音> 5″',
  );
  expect(shown()).toBe('');
});
