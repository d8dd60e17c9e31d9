import { expect, test } from 'vitest';
import { pause } from '@/lib/wait';
import { mapConcurrent } from './map-concurrent';

test('works on so many at once, and answers in order', async () => {
  let [running, most] = [0, 0];
  const answers = await mapConcurrent([5, 1, 4, 2, 3], 2, async (ms, index) => {
    running += 1;
    most = Math.max(most, running);
    await pause(ms);
    running -= 1;
    return `${index}: ${ms}`;
  });
  expect(answers).toEqual(['0: 5', '1: 1', '2: 4', '3: 2', '4: 3']);
  expect(most).toBe(2);
  expect(await mapConcurrent([], 2, async () => 1)).toEqual([]);
  for (const lanes of [0, 1.5]) {
    await expect(mapConcurrent([1], lanes, async () => 1)).rejects.toThrow('INVALID_CONCURRENCY');
  }
});

test('after a failure nothing new begins, and what is under way ends first', async () => {
  const ended: number[] = [];
  const run = mapConcurrent([1, 2, 3, 4], 2, async (number) => {
    await pause(number * 5);
    ended.push(number);
    if (number === 1) throw new Error('first');
  });
  await expect(run).rejects.toThrow('first');
  expect(ended).toEqual([1, 2]);
});
