import { expect, test } from 'vitest';
import { shouldKeepCallScreenAwake } from './keep-awake-rule';

const NO_CALL = { phase: 'idle' } as const;
const NO_MEETING = { meetingId: '', seededFromInvite: false };

test('the screen stays on while people talk, not while it only rings', () => {
  const isKept = (call: object, meeting: object = {}) =>
    shouldKeepCallScreenAwake({ ...NO_CALL, ...call }, { ...NO_MEETING, ...meeting });
  expect([{}, { phase: 'ringing' }, { phase: 'ended' }].map((call) => isKept(call))).not.toContain(
    true,
  );
  const answering = { phase: 'ringing', accepting: 'in-app' };
  expect([answering, { phase: 'ending' }].map((call) => isKept(call))).not.toContain(false);
  expect(isKept({}, { meetingId: 'm' })).toBe(true);
  expect(isKept({}, { meetingId: 'm', seededFromInvite: true })).toBe(false);
});
