import { expect, test } from 'vitest';
import { nextTurn } from '@/platform/next-turn';
import { createBreather } from './breather';

test('all work shares one slice, then waits for the next turn', async () => {
  let time = 0;
  let endTurn = () => {};
  const breathe = createBreather({
    now: () => time,
    pause: () =>
      new Promise((resolve) => {
        endTurn = resolve;
      }),
  });
  await breathe();
  await breathe();

  time += 100;
  const resumed: string[] = [];
  const works = ['a', 'b'].map((name) => breathe().then(() => resumed.push(name)));
  await nextTurn();
  expect(resumed).toEqual([]);
  endTurn();
  await Promise.all(works);

  // After this the thread is free for 100 ms. These don't count as work, so `breathe` must not wait
  // again.
  endTurn();
  await nextTurn();
  time += 100;
  await breathe();
});
