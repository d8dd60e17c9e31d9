import { expect, test } from 'vitest';
import { voiceMessageBlocked } from './voice-message-block';

const none = { meetingId: '', seededFromInvite: false, conn: 'idle' } as const;
const meeting = { meetingId: 'm', seededFromInvite: false, conn: 'reconnecting' } as const;

test('only a call or a meeting that has the microphone holds voice messages back', () => {
  expect(voiceMessageBlocked({ phase: 'connecting' }, none)).toBe(true);
  expect(voiceMessageBlocked({ phase: 'ending', connectedAt: 1 }, none)).toBe(true);
  expect(voiceMessageBlocked({ phase: 'ringing' }, none)).toBe(false);
  expect(voiceMessageBlocked({ phase: 'ending' }, none)).toBe(false);
  expect(voiceMessageBlocked({ phase: 'idle' }, meeting)).toBe(true);
  expect(voiceMessageBlocked({ phase: 'idle' }, { ...meeting, seededFromInvite: true })).toBe(
    false,
  );
  expect(voiceMessageBlocked({ phase: 'idle' }, { ...meeting, conn: 'idle' })).toBe(false);
});
