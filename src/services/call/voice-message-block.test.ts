import { expect, test } from 'vitest';
import { voiceMessageBlocked } from './voice-message-block';

const none = { meetingId: '', seededFromInvite: false, conn: 'idle' } as const;
const meeting = { meetingId: 'm', seededFromInvite: false, conn: 'reconnecting' } as const;

test('only a call or a meeting that has the microphone holds voice messages back', () => {
  expect(voiceMessageBlocked('connecting', none)).toBe(true);
  expect(voiceMessageBlocked('ringing', none)).toBe(false);
  expect(voiceMessageBlocked('idle', meeting)).toBe(true);
  expect(voiceMessageBlocked('idle', { ...meeting, seededFromInvite: true })).toBe(false);
  expect(voiceMessageBlocked('idle', { ...meeting, conn: 'idle' })).toBe(false);
});
