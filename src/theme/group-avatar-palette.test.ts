import { expect, test } from 'vitest';
import { groupAvatarColorIndex } from './group-avatar-palette';

test.each([
  ['', 1],
  ['abc', 5],
  ['0'.repeat(32), 3],
  ['群', 5],
])('the group %j has colour %i', (groupId, index) => {
  expect(groupAvatarColorIndex(groupId)).toBe(index);
});
