import { expect, test } from 'vitest';
import { receivedVersion } from './received-version';

const NOW = Date.now();

test.each([
  ['a count', '7', 7],
  ['a time', NOW, NOW],
  // The app would write the next one, and the store would never accept another change.
  ['the highest number', `${Number.MAX_SAFE_INTEGER}`, 0],
  ['a word', 'constructor', 0],
])('a version that is %s', (_, value, version) => {
  expect(receivedVersion(value)).toBe(version);
});
