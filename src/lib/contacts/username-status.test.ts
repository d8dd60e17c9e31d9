import { expect, test } from 'vitest';
import { usernameStatus } from './username-status';

test.each([
  ['', '用于搜索添加', true],
  [' ad_ ', '仅支持英文字母和数字', false],
  ['ada9', '至少 5 个字符', false],
  [' Alice9 ', '✓ 可用', true],
])('"%s": %s', (text, hint, canSave) => {
  expect(usernameStatus(text)).toMatchObject({ hint, canSave });
});
