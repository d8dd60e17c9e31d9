import { expect, test } from 'vitest';
import { createGroupKeyRecoveryGate } from './group-key-recovery-gate';

test('one recovery of a key at a time, and the next one not too soon', async () => {
  let now = 0;
  let begun = 0;
  const ends: (() => void)[] = [];
  const gate = createGroupKeyRecoveryGate(20_000, () => now);
  const run = () =>
    gate.run('group', () => {
      begun += 1;
      return new Promise((end) => ends.push(end));
    });
  const settled = () => new Promise((resolve) => setImmediate(resolve));

  const first = run();
  expect(begun).toBe(0);
  expect(run()).toBe(first);
  await settled();
  gate.clear('group');
  expect(run()).toBe(first);
  ends[0]?.();
  await first;

  const second = run();
  await settled();
  expect(begun).toBe(2);
  gate.reset();
  const third = run();
  expect(third).not.toBe(second);
  await settled();
  ends[1]?.();
  await second;
  expect(run()).toBe(third);
  ends[2]?.();
  await third;

  now = 19_999;
  await run();
  expect(begun).toBe(3);
  now = 20_000;
  run();
  await settled();
  expect(begun).toBe(4);
});
