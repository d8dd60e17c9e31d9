import { expect, test } from 'vitest';
import { visibleOwner } from './visible-owner';

test.each([
  ['apple', ' a@b.com ', 'a@b.com'],
  ['apple', 'x@PrivateRelay.AppleID.com', undefined],
  ['apple', 'x@private.icloud.com', undefined],
  ['apple', '  ', undefined],
  ['google', ' a@b.com', ' a@b.com'],
  ['wallet', undefined, undefined],
])('%s, %j: %j', (method, owner, shown) => {
  expect(visibleOwner(method, owner)).toBe(shown);
});
