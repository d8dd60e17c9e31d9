import { expect, test } from 'vitest';
import { aggregateReactions } from './reactions';

test('adds up who reacted with what, in the order of the list, then of arrival', () => {
  const reactions = {
    ann: ['🫠', '👍', ''],
    me: ['👍'],
    ben: ['__proto__', '❤️', '👍'],
    cid: ['❤'],
  };
  expect(aggregateReactions(reactions)).toEqual([
    { emoji: '❤️', count: 1, mine: false, reactors: ['ben'] },
    { emoji: '👍', count: 3, mine: true, reactors: ['ann', 'ben'] },
    { emoji: '🫠', count: 1, mine: false, reactors: ['ann'] },
    { emoji: '__proto__', count: 1, mine: false, reactors: ['ben'] },
    { emoji: '❤', count: 1, mine: false, reactors: ['cid'] },
  ]);
  expect(aggregateReactions(undefined)).toEqual([]);
});
