import { expect, test } from 'vitest';
import { nextUnreadIndex } from './unread-jump';

test('goes down the unread rows, then begins at the top again', () => {
  const counts = [0, 2, 0, 5];
  const visited = [];
  for (let cursor = 0; visited.length < 3; ) {
    const target = nextUnreadIndex(counts, cursor);
    visited.push(target?.index);
    cursor = target?.next ?? 0;
  }
  expect(visited).toEqual([1, 3, 1]);
  expect(nextUnreadIndex(counts, 99)?.index).toBe(1);
  expect(nextUnreadIndex([0, 0], 0)).toBeUndefined();
});
