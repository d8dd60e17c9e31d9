import { expect, test } from 'vitest';
import { receivedVersion } from './received-version';

const NOW = Date.now();

test.each([
  ['a count', '7', 7],
  ['a time', NOW, NOW],
  // A record with this version could never be changed again, because the store only accepts a
  // higher one.
  ['the highest number', `${Number.MAX_SAFE_INTEGER}`, 0],
  ['a word', 'constructor', 0],
])('a version that is %s', (_, value, version) => {
  expect(receivedVersion(value)).toBe(version);
});
