import { expect, test, vi } from 'vitest';
import { onConferenceScreenUnmount } from './conference-screen-exit';

test.each([
  ['goes on without its screen', { meetingId: 'meeting' }, 'minimized'],
  ['goes on as it is when it was minimized', { meetingId: 'meeting', minimized: true }, 'nothing'],
  ['leaves another one alone', { meetingId: 'other' }, 'nothing'],
  ['that is over leaves the room', { meetingId: '' }, 'released'],
  ['that was never joined, too', { meetingId: 'meeting', seededFromInvite: true }, 'released'],
])('a meeting %s', (_, state, expected) => {
  vi.spyOn(console, 'log').mockReturnValue();
  let done = 'nothing';
  onConferenceScreenUnmount('meeting', {
    conferenceState: () => ({ minimized: false, seededFromInvite: false, ...state }) as never,
    setConferenceMinimized: () => {
      done = 'minimized';
    },
    disconnectEndedConference: async () => {
      done = 'released';
      return true;
    },
  });
  expect(done).toBe(expected);
});
