import { expect, test } from 'vitest';
import { cooldownFor, DEFAULT_LOCK_CONFIG, isValidPin, shouldLock } from './lock-policy';

test.each([
  ['012345', true],
  ['12345', false],
  ['1234567', false],
  ['12345a', false],
  ['12345６', false],
  ['12345\n', false],
])('%j is a PIN: %s', (text, valid) => {
  expect(isValidPin(text)).toBe(valid);
});

test('cooldowns double to their limit', () => {
  const seconds = [1, 4, 5, 6, 7, 8, 9, 10, 2000].map((fails) => cooldownFor(fails) / 1000);
  expect(seconds).toEqual([0, 0, 30, 60, 120, 240, 300, 300, 300]);
});

test.each([
  { timing: 'immediate', away: 0, locks: true },
  { timing: 'm1', away: 59_999, locks: false },
  { timing: 'm1', away: 60_000, locks: true },
  { timing: 'h1', away: 3_599_999, locks: false },
] as const)('$timing locks after $away ms: $locks', ({ timing, away, locks }) => {
  const config = { ...DEFAULT_LOCK_CONFIG, enabled: true, timing };
  expect(shouldLock(config, 1000, 1000 + away, true)).toBe(locks);
  expect(shouldLock(config, 1000, 1000 + away, false)).toBe(false);
  expect(shouldLock({ ...config, enabled: false }, 1000, 1000 + away, true)).toBe(false);
});
