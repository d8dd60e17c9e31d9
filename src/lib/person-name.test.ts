import { expect, test } from 'vitest';
import { chosenName } from './person-name';

test.each([
  ['Ann 张 👩‍👧 ', 'Ann 张 👩‍👧 '],
  ['@anna5', 'anna5'],
  ['\u200B @@anna5', 'anna5'],
  ['Ann\u202Egpj', 'Anngpj'],
  ['\u3164', ''],
  [' \u200B\u2800', ''],
])('who calls themselves %j is %j here', (text, name) => {
  expect(chosenName(text)).toBe(name);
});
