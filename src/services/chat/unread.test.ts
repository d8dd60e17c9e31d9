import { expect, test } from 'vitest';
import { rowId } from '@/services/chat/messages/chat-fixture';
import type { CallRecord, ChatMessage } from './chat-records';
import {
  totalUnreadOf,
  unreadCountOf,
  watermarkAfterIncoming,
  watermarkFor,
  watermarkForMarkUnread,
} from './unread';

const message = (ts: number, rest: Partial<ChatMessage> = {}): ChatMessage => ({
  ...{ id: rowId(`${ts}`), ts, text: '', fromMe: false },
  ...rest,
});
const call = (result: CallRecord['result'], handled?: boolean): Partial<ChatMessage> => ({
  call: { result, mediaType: 'audio', durationMs: 0, ...(handled && { handled }) },
});

test.each<[string, Partial<ChatMessage>, number]>([
  ['a text', {}, 1],
  ['what could not be opened', { undecryptable: true }, 1],
  ['an own message', { fromMe: true }, 0],
  ['a system line', { system: true }, 0],
  ['a missed call', call('missed'), 1],
  ['a call that was called off', call('canceled'), 1],
  ['a failed call', call('failed'), 1],
  ['a missed call that was dealt with here', call('missed', true), 0],
  ['an answered call', call('answered'), 0],
  ['a call that another device took', call('answered_elsewhere'), 0],
  ['a rejected call', call('rejected'), 0],
])('%s', (_, rest, unread) => {
  expect(unreadCountOf([message(5, rest)], 4)).toBe(unread);
  expect(unreadCountOf([message(5, rest)], 5)).toBe(0);
  expect(watermarkForMarkUnread([message(2, { fromMe: true }), message(5, rest)])).toBe(
    unread ? 4 : null,
  );
});

test('reading covers everything, and an open conversation is read as it grows', () => {
  expect(watermarkFor([message(7, { fromMe: true }), message(3)])).toBe(3);
  expect(watermarkFor([message(7)], 9)).toBe(9);
  expect(watermarkAfterIncoming(100, 120, true)).toBe(120);
  expect(watermarkAfterIncoming(100, 90, true)).toBe(100);
  expect(watermarkAfterIncoming(100, 120, false)).toBe(100);
});

test('the total leaves out what is hidden', () => {
  const entries = [
    { unread: 2 },
    { unread: 1, countsTowardTotal: true },
    { unread: 2, countsTowardTotal: false },
  ];
  expect(totalUnreadOf(entries)).toBe(3);
});
