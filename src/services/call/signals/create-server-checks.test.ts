import { expect, test } from 'vitest';
import { canonicalDid, type Did } from '@/lib/did';
import { createServerChecks } from './create-server-checks';

const personOf = (n: number): Did => canonicalDid(`${n}`.padStart(32, '0'));
const FRIEND = personOf(99);

test('however many strangers invite, a friend’s invite is checked at once', () => {
  const { takeServerCheck } = createServerChecks((did) => did === FRIEND);
  const ends = Array.from({ length: 40 }, (_, n) => takeServerCheck(personOf(n % 20)));
  expect(ends.filter(Boolean)).toHaveLength(10);
  const friends = Array.from({ length: 4 }, () => takeServerCheck(FRIEND));
  expect(friends.map(Boolean)).toEqual([true, true, true, false]);

  ends[0]?.();
  expect(takeServerCheck(personOf(1))).not.toBeNull();
  expect(takeServerCheck(personOf(2))).toBeNull();
});
