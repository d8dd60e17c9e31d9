import { expect, test } from 'vitest';
import type { ChatMessage } from '@/services/chat/chat-records';
import { rowId } from '@/services/chat/messages/chat-fixture';
import { exceedsChatTextLimit, MAX_CHAT_TEXT_GRAPHEMES } from '@/services/chat/text-limit';
import { buildItems } from './conversation-items';

const MONDAY = new Date(2026, 2, 2, 23, 50).getTime();
const MINUTE = 60_000;

test('a separator stands before each day', () => {
  const times = [0, 0, MONDAY, MONDAY + MINUTE, MONDAY + 11 * MINUTE, MONDAY + 12 * MINUTE];
  const messages = times.map(
    (ts, index): ChatMessage => ({
      ...{ id: rowId(`${index}`), fromMe: false, text: '', ts },
    }),
  );
  const items = buildItems(messages, (ts) => new Date(ts).toDateString());
  expect(items.map(({ id }) => id)).toEqual([
    'sep-0',
    '0',
    'sep-1',
    '1',
    'sep-2',
    '2',
    '3',
    'sep-4',
    '4',
    '5',
  ]);
  expect(items[7]).toMatchObject({ label: 'Tue Mar 03 2026' });
});

test('the row of a message stays the same while the message is sent', () => {
  const sending: ChatMessage = { id: rowId('m1'), fromMe: true, text: '', ts: MONDAY };
  const rowsOf = (message: ChatMessage) => buildItems([message]).map(({ id }) => id);
  expect(rowsOf({ ...sending, id: rowId('device:7'), begunAs: rowId('m1') })).toEqual(
    rowsOf(sending),
  );
});

test.each(['a', '好', '👨‍👩‍👧‍👦'])('the longest text has 20,000 times %s', (character) => {
  expect(exceedsChatTextLimit(character.repeat(MAX_CHAT_TEXT_GRAPHEMES))).toBe(false);
  expect(exceedsChatTextLimit(character.repeat(MAX_CHAT_TEXT_GRAPHEMES + 1))).toBe(true);
});
