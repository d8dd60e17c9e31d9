import { expect, test, vi } from 'vitest';
import { watchSwipeAway } from '@/platform/swipe-away';
import type { CallPhase } from './manager/call-manager-types';
import { createTaskRemoval } from './task-removal';

const system = vi.hoisted(() => ({ OS: 'android' }));
vi.mock('react-native', () => ({ Platform: system }));

const NOBODY = { meetingId: '', seededFromInvite: false };

test.each<[what: string, phase: CallPhase, meeting: typeof NOBODY, ends: string[]]>([
  ['a call that rings is rejected', 'ringing', NOBODY, ['reject call']],
  ['a call that rings elsewhere is given up', 'calling', NOBODY, ['hangup call']],
  ['a call is hung up', 'connected', NOBODY, ['hangup call']],
  ['a meeting is left', 'idle', { ...NOBODY, meetingId: 'm' }, ['leave']],
  ['an invite stays', 'idle', { meetingId: 'm', seededFromInvite: true }, []],
  ['a call that is over stays so', 'ended', NOBODY, []],
])('with the app swiped away, %s', async (_what, phase, meeting, ends) => {
  const done: string[] = [];
  const note = (what: string) => async (id: string) => void done.push(`${what} ${id}`);
  await createTaskRemoval({
    calls: {
      currentCallState: () => ({ phase, meetingId: phase === 'idle' ? '' : 'call' }),
      callActions: { reject: note('reject'), hangup: note('hangup') },
    } as never,
    conferenceState: () => meeting,
    loadMeetings: async () => ({ leave: async () => void done.push('leave') }),
  })();
  expect(done).toEqual(ends);
});

test('only Android tells of it, and not when it merely builds the window anew', () => {
  vi.useFakeTimers();
  const end = vi.fn();
  const closeWindow = watchSwipeAway(end, () => true);
  closeWindow();
  const closeNextWindow = watchSwipeAway(end, () => true);
  vi.runAllTimers();
  expect(end).not.toHaveBeenCalled();
  closeNextWindow();
  vi.runAllTimers();
  expect(end).toHaveBeenCalledOnce();

  system.OS = 'web';
  watchSwipeAway(end, () => false)();
  vi.runAllTimers();
  expect(end).toHaveBeenCalledOnce();
  vi.useRealTimers();
});
