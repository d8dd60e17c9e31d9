import { expect, test, vi } from 'vitest';
import { createCallTiming } from './call-timing';

test('logs how long each step took, under a number for each trace', () => {
  let now = 1000;
  const pushLog = vi.fn();
  const { hangupTrace, inviteTrace } = createCallTiming({ pushLog, now: () => now });

  const hangup = hangupTrace('0123456789', 'signal');
  const invite = inviteTrace('', 'relay');
  now += 5;
  hangup('start');
  now += 10;
  hangup('sent', { tries: 2, scope: 'media' });
  invite('start');

  const step = { mid: '01234567', scope: 'signal', trace: 1 };
  expect(pushLog.mock.calls.map(([, , msg, { ctx }]) => [msg, ctx])).toEqual([
    ['hangup-timing', { ...step, stage: 'start', stepMs: 5, totalMs: 5 }],
    [
      'hangup-timing',
      { ...step, scope: 'media', stage: 'sent', stepMs: 10, totalMs: 15, tries: 2 },
    ],
    [
      'invite-timing',
      { mid: '-', scope: 'relay', trace: 2, stage: 'start', stepMs: 15, totalMs: 15 },
    ],
  ]);
});
