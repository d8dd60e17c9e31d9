import { beforeEach, expect, test, vi } from 'vitest';
import { commitReceived, createReceiveBatchLifetime } from './receive-commit';

beforeEach(() => void vi.spyOn(console, 'warn').mockReturnValue());

test.each([
  { fails: 'nothing', outcome: 'committed', done: ['journal', 'flush', 'commit'] },
  { fails: 'journal', outcome: 'aborted', done: ['journal', 'abort'] },
  { fails: 'flush', outcome: 'committed', done: ['journal', 'flush', 'commit'] },
  { fails: 'commit', outcome: 'committed', done: ['journal', 'flush', 'commit'] },
])('$outcome when $fails fails', async ({ fails, outcome, done }) => {
  const steps: string[] = [];
  const step = (name: string) => async () => {
    steps.push(name);
    if (name === fails) throw new Error('disk full');
  };
  const gated = { commit: step('commit'), abort: () => void steps.push('abort') };
  const writers = { journal: step('journal'), flush: step('flush') };
  expect(await commitReceived(gated, writers)).toBe(outcome);
  expect(steps).toEqual(done);
});

test('closing waits for the batch in progress and lets no other begin', async () => {
  const lifetime = createReceiveBatchLifetime();
  const steps: string[] = [];
  let fail = () => {};
  const batch = lifetime.run(
    () => new Promise((_, reject) => (fail = () => reject(new Error('x')))),
  );
  const failed = batch.catch(() => steps.push('batch over'));
  const closed = lifetime.close().then(() => steps.push('closed'));
  const late = vi.fn();
  expect(await lifetime.run(late)).toBeUndefined();
  expect([lifetime.closed, steps]).toEqual([true, []]);
  fail();
  await Promise.all([failed, closed]);
  expect(steps).toHaveLength(2);
  expect(late).not.toHaveBeenCalled();
});
