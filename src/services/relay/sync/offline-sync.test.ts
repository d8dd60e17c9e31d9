import { expect, test } from 'vitest';
import { createOfflineSync } from './offline-sync';

/** Sets up a sync. Each of its runs ends when the test says so. */
function setUp() {
  const passes: { end(count: number): void; fail(error: Error): void; isCurrent(): boolean }[] = [];
  const sync = createOfflineSync(
    (isCurrent) =>
      new Promise((end, fail) => {
        passes.push({ end, fail, isCurrent });
      }),
  );
  const started = (count: number) => expect.poll(() => passes.length).toBe(count);
  return { sync, passes, started };
}

test('whoever asks during a pass is refused, or shares the next one', async () => {
  const { sync, passes, started } = setUp();
  const first = sync.run();
  await started(1);
  expect(await sync.run()).toBe(-1);
  const later = [sync.run(true), sync.run(true), sync.run(true)];

  passes[0]?.end(3);
  expect(await first).toBe(3);
  await started(2);
  passes[1]?.end(4);
  expect(await Promise.all(later)).toEqual([7, 7, 7]);
  expect(sync.busy).toBe(false);
  expect(passes).toHaveLength(2);
});

test('a failure reaches those who wait, and the next pass runs', async () => {
  const { sync, passes, started } = setUp();
  const first = sync.run();
  const next = sync.run(true);
  await started(1);
  passes[0]?.fail(new Error('offline'));
  await expect(first).rejects.toThrow('offline');
  await started(2);
  passes[1]?.end(1);
  await expect(next).rejects.toThrow('offline');
});

test('a reset ends all that wait', async () => {
  const { sync, passes, started } = setUp();
  const waiting = [sync.run(), sync.run(true)];
  await started(1);
  sync.reset();
  expect(await Promise.all(waiting)).toEqual([-1, -1]);
  expect(passes[0]?.isCurrent()).toBe(false);

  const after = sync.run();
  await started(2);
  passes[0]?.end(9);
  passes[1]?.end(2);
  expect(await after).toBe(2);
});
