import { expect, test } from 'vitest';
import type { ConferenceMember } from '@/services/conference/conference-store';
import { isHeldToEar, isMeetingHeldToEar, shouldKeepCallScreenAwake } from './keep-awake-rule';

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

test.each([
  ['while it is placed', {}, true],
  ['while people talk', { phase: 'connected' }, true],
  ['by loudspeaker', { phase: 'connected', audioOutput: 'speaker' }, false],
  ['with the own camera on', { phase: 'connected', cameraOn: true }, false],
  ['while it rings here', { phase: 'ringing' }, false],
] as const)('held to the ear, a call %s: %o', (_when, change, isHeld) => {
  const call = { phase: 'calling', audioOutput: 'earpiece', cameraOn: false, ...change } as const;
  expect(isHeldToEar(call, call)).toBe(isHeld);
});

test.each([
  ['by earpiece', true, 'earpiece', false],
  ['by loudspeaker', false, 'speaker', false],
  ['with the own camera on', false, 'earpiece', true],
])('a meeting %s: the phone is at the ear: %s', (_, isHeld, route, videoOn) => {
  const members = [
    { isSelf: true, videoOn },
    { isSelf: false, videoOn: true },
  ] as ConferenceMember[];
  expect(isMeetingHeldToEar({ members, seededFromInvite: false }, { route })).toBe(isHeld);
});
