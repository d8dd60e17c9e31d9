import { expect, test, vi } from 'vitest';
import { createCallStepTiming } from './call-step-timing';

test('each step leaves its start, its end and its length in the log', async () => {
  let now = 0;
  const pushLog = vi.fn();
  const timing = createCallStepTiming({ nowMonotonic: () => now, pushLog });
  const logged = () =>
    pushLog.mock.calls.splice(0).map(([, level, , { ctx }]) => ({ level, ...ctx }));

  const finish = timing.beginCallStep('0123456789', 'token_request', { step: 'other', peer: 'a' });
  now = 10.6;
  await timing.measureCallStep('0123456789', 'sfu_select', async () => true);
  expect(timing.getLastCallStep()).toEqual({ step: 'sfu_select', status: 'done', at: 10.6 });
  finish('canceled', { peer: 'b' });
  finish('done');
  expect(logged()).toMatchObject([
    { status: 'start', step: 'token_request', span: 1, peer: 'a', mid: '01234567' },
    { status: 'start', step: 'sfu_select', span: 2 },
    { status: 'done', span: 2, result: true, elapsedMs: 0 },
    { status: 'canceled', span: 1, peer: 'b', elapsedMs: 11, level: 'info' },
  ]);

  const failed = timing.measureCallStep('', 'media_keys', () => Promise.reject('gone'));
  await expect(failed).rejects.toBe('gone');
  expect(logged().at(-1)).toMatchObject({ level: 'warn', status: 'failed', errorType: 'string' });
});
