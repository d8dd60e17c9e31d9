import { expect, test, vi } from 'vitest';
import { createStallMonitor } from './stall-monitor';

test('a thread that was held shows in the log, twenty times at most', () => {
  vi.useFakeTimers();
  let now = 0;
  const pushLog = vi.fn();
  const last = { step: 'signal_ack', status: 'start', at: 0 };
  const getLastCallStep = vi.fn((): typeof last | undefined => undefined);
  const monitor = createStallMonitor({
    pushLog,
    steps: { getLastCallStep },
    nowMonotonic: () => now,
  });
  const run = (...ticks: number[]) => {
    pushLog.mockClear();
    monitor.start(() => ({ meetingId: 'meeting-id', phase: 'calling' }));
    for (const ms of ticks) {
      now += ms;
      vi.advanceTimersByTime(250);
    }
    monitor.stop();
    monitor.stop();
    return pushLog.mock.calls.map(([, level, msg, { ctx }]) => [level, msg, ctx]);
  };

  expect(run(250, 1049)).toEqual([
    ['info', 'js-stall-summary', expect.objectContaining({ stalls: 0, durationMs: 1299 })],
  ]);
  expect(run(1050)[0]).toEqual([
    'warn',
    'js-stall',
    { lagMs: 800, mid: 'meeting-', phase: 'calling', lastStep: '-', sinceStepMs: -1 },
  ]);
  getLastCallStep.mockReturnValue(last);
  const entries = run(...Array.from({ length: 25 }, () => 1250));
  expect(entries).toHaveLength(21);
  expect(entries[0]?.[2]).toMatchObject({ lastStep: 'signal_ack:start' });
  const sum = { stalls: 25, maxLagMs: 1000, totalLagMs: 25_000 };
  expect(entries.at(-1)).toMatchObject(['warn', 'js-stall-summary', sum]);
  vi.useRealTimers();
});
