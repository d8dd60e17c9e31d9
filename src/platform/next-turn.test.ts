import { expect, test } from 'vitest';
import { nextTurn } from './next-turn';

test('work that goes on turn by turn lets timers fire, and keeps its order', async () => {
  let hasFired = false;
  setTimeout(() => {
    hasFired = true;
  });
  for (let turns = 0; turns < 100_000 && !hasFired; turns += 1) await nextTurn();
  expect(hasFired).toBe(true);

  const order: number[] = [];
  await Promise.all([1, 2, 3].map((number) => nextTurn().then(() => order.push(number))));
  expect(order).toEqual([1, 2, 3]);
});
