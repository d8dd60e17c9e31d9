import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { pause } from '@/lib/wait';
import { createInviteRing } from './invite-ring';
import type { PendingConferenceInvite } from './pending-invite-state';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const inviteTo = (meetingId: string, autoJoin = false) =>
  ({ invite: { meetingId }, autoJoin }) as PendingConferenceInvite;

function setUp() {
  const now = { invite: inviteTo('a') as PendingConferenceInvite | null, foreground: true };
  const phone = { ...now, preempted: false };
  const sounds: string[] = [];
  const ports = {
    read: () => phone,
    ring: vi.fn(async (id: string): Promise<unknown> => sounds.push(id)),
    stopRing: async () => void sounds.push('stop'),
    msUntilExpiry: () => 300,
  };
  const ring = createInviteRing(ports);
  return {
    ...{ phone, ports },
    /**
     * Changes the phone's state, and returns the sounds that it has made since this was last used.
     */
    heard(change: Partial<typeof phone> = {}): string[] {
      Object.assign(phone, change);
      ring.sync();
      return sounds.splice(0);
    },
    sounds,
  };
}

test('an invite rings in front of the user, until it is answered or another takes its place', () => {
  const { heard } = setUp();
  expect(heard({ foreground: false })).toEqual([]);
  expect(heard({ foreground: true })).toEqual(['a']);
  expect(heard({ foreground: false })).toEqual([]);
  expect(heard({ foreground: true, invite: inviteTo('b') })).toEqual(['stop', 'b']);
  expect(heard({ invite: inviteTo('b', true) })).toEqual(['stop']);
  expect(heard({ invite: inviteTo('c') })).toEqual(['c']);
  // A 1:1 call that rings now takes over the invite's sound, so the invite doesn't stop it.
  expect(heard({ preempted: true })).toEqual([]);
  expect(heard({ preempted: false })).toEqual(['c']);
});

test('an invite that runs out stops by itself', () => {
  const { heard, phone, sounds } = setUp();
  heard();
  phone.invite = null;
  vi.advanceTimersByTime(1099);
  expect(sounds).toEqual([]);
  vi.advanceTimersByTime(1);
  expect(sounds).toEqual(['stop']);
});

test('a ring that begins after its end is stopped again', async () => {
  const { heard, ports, sounds } = setUp();
  ports.ring.mockImplementationOnce(() => pause(500));
  heard();
  expect(heard({ invite: null })).toEqual(['stop']);
  await vi.advanceTimersByTimeAsync(500);
  expect(sounds).toEqual(['stop']);
});
