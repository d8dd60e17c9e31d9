import { expect, test } from 'vitest';
import { receivedUsername, usernameStatus } from './username-status';

test.each([
  ['', '用于搜索添加', true],
  [' ad_ ', '仅支持英文字母和数字', false],
  ['ada9', '至少 5 个字符', false],
  [' Alice9 ', '✓ 可用', true],
])('"%s": %s', (text, hint, canSave) => {
  expect(usernameStatus(text)).toMatchObject({ hint, canSave });
});

test("a username keeps its capitals, but the I, which looks like somebody else's l", () => {
  expect(['JohnSmith9', 'aIice'].map(receivedUsername)).toEqual(['JohnSmith9', 'aiice']);
});
