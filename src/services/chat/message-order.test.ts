import { expect, test } from 'vitest';
import { rowId } from '@/services/chat/messages/chat-fixture';
import type { ChatMessage, MessageOrder } from './chat-records';
import { insertSorted, newestMessage } from './message-order';

const message = (id: string, ts: number, order?: MessageOrder): ChatMessage => ({
  ...{ id: rowId(id), ts, text: '', fromMe: false },
  ...(order && { order }),
});

test('messages stand by clock, device and number, those made here behind all devices', () => {
  const sorted = [
    message('earlier', 9, { l: 1, c: 9, dev: 'ff', seq: 9 }),
    message('counter', 1, { l: 2, c: 0, dev: 'ff', seq: 9 }),
    message('device a', 1, { l: 2, c: 1, dev: '0a', seq: 9 }),
    message('device b', 1, { l: 2, c: 1, dev: 'b0', seq: 2 }),
    message('number', 1, { l: 2, c: 1, dev: 'b0', seq: 10 }),
    message('made here', 1, { l: 2, c: 1, dev: '~~', seq: 1 }),
    message('without order', 3),
    message('twin', 4, { l: 3, c: 0, dev: '~~', seq: 0 }),
  ];
  const shuffled = [4, 6, 0, 5, 2, 7, 1, 3].flatMap((index) => sorted[index] ?? []);
  const inserted = shuffled.reduce(insertSorted, []);
  expect(inserted.map(({ id }) => id)).toEqual(sorted.map(({ id }) => id));

  const [last, ...others] = [...sorted].reverse();
  expect(last && insertSorted(others, last)).toEqual(sorted);
});

test('an own message from a clock that was ahead is the newest only until the next one', () => {
  const [before, own, answer] = [message('before', 1), message('own', 1e15), message('answer', 3)];
  expect(newestMessage([before, own])).toBe(own);
  expect(newestMessage([before, own, answer])).toBe(answer);
  expect(newestMessage([answer, before])).toBe(answer);
});

test.each([
  ['a little later than the next one', 7000, 'next'],
  ['a day later', 86_400_000, 'lost'],
])('the newest message, if a lost text comes %s', (_, ts, newest) => {
  const lost = message('lost', ts, { l: 1, c: 0, dev: 'aa', seq: 1 });
  const next = message('next', 1000, { l: 1000, c: 0, dev: 'aa', seq: 2 });
  expect(newestMessage([lost, next])?.id).toBe(newest);
});
