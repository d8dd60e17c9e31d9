import { expect, test, vi } from 'vitest';
import type { Did } from '@/lib/did';
import { createConferenceStore } from './conference-store';
import { createTellGroup } from './create-tell-group';
import { GROUP, HOST, MEETING, SELF } from './group-meeting-fixture';
import { createUnfinishedMeeting } from './unfinished-meeting';

function setUp(hostDid: Did) {
  const stored = new Map<string, string>();
  const phone = { now: 61_000, heardAt: 61_000, signedIn: SELF, isOnline: true, isGone: false };
  const told = vi.fn();
  const { beginConference, conferenceState } = createConferenceStore({
    pushLog() {},
    serverTimeNow: () => 0,
  });
  beginConference(MEETING, 1000, { did: SELF, name: '' }, hostDid, GROUP, { mediaType: 'video' });

  /** Each start of the app creates a new instance over the same storage. */
  const start = () =>
    createUnfinishedMeeting({
      storage: {
        get: async (key) => stored.get(key) ?? null,
        set: async (key, text) => void stored.set(key, text),
        remove: async (key) => void stored.delete(key),
      },
      conferenceRuntime: () => ({
        admission: () => ({
          ...{ meetingId: MEETING, sfuWsUrl: 'ws', sfuPeerId: 'peer', generation: 0 },
          ...{ mms: new Uint8Array(32).fill(3), hostDid: new Uint8Array(16).fill(0x22) },
        }),
        session: { channel: { lastHeardAt: () => phone.heardAt } },
      }),
      tellGroup: createTellGroup({
        async broadcastGroupMeetingRecord(...record) {
          if (phone.isOnline) told(...record);
          return phone.isOnline;
        },
        signedInDid: () => phone.signedIn,
        isGroupGone: () => phone.isGone,
        sleep: async () => {},
      }),
      serverTimeNow: () => phone.now,
    });
  return { phone, stored, told, start, state: conferenceState() };
}

const ENDED = {
  kind: 'ended',
  hostDid: SELF,
  durationSec: 60,
  participants: 1,
  mediaType: 'video',
};

test('the app leads back into the meeting in which it was closed', async () => {
  const { stored, told, start, state } = setUp(SELF);
  start().note(state);
  const returnTo = vi.fn(async () => true);
  await start().resumeMeeting(SELF, returnTo);
  const invite = { meetingId: MEETING, mediaType: 'video', hostDid: HOST, ts: 1000 };
  expect(returnTo).toHaveBeenCalledWith({
    ...{ originGroupId: GROUP, inviterDid: SELF, invited: [] },
    invite: expect.objectContaining(invite),
  });
  expect([stored.size, told.mock.calls.length]).toEqual([1, 0]);

  returnTo.mockRejectedValue(new Error('over'));
  await start().resumeMeeting(SELF, returnTo);
  expect([stored.size, told.mock.calls]).toEqual([0, [[GROUP, ENDED]]]);
});

test.each([
  { who: 'the host', hostDid: SELF, records: [[GROUP, ENDED]] },
  { who: 'a guest', hostDid: HOST, records: [] },
])('the group learns of the end from $who: $records.length', async ({ hostDid, records }) => {
  const { stored, told, start, state } = setUp(hostDid);
  const { note, end } = start();
  note(state);
  await end(state);
  expect([told.mock.calls, stored.size]).toEqual([records, 0]);
});

test.each([
  { why: 'offline', change: { isOnline: false } },
  { why: 'signed in as somebody else', change: { signedIn: HOST } },
])('a host who is $why tells the group later', async ({ change }) => {
  const { phone, told, start, state } = setUp(SELF);
  const before = { ...phone };
  Object.assign(phone, change);
  await start().end(state);
  expect(told).not.toHaveBeenCalled();

  Object.assign(phone, before, { now: 999_000 });
  const returnTo = vi.fn(async () => true);
  await start().resumeMeeting(SELF, returnTo);
  expect(told.mock.calls).toEqual([[GROUP, ENDED]]);
  expect(returnTo).not.toHaveBeenCalled();
});

test('nobody is left to be told in a group that was dissolved during the meeting', async () => {
  const { phone, stored, told, start, state } = setUp(SELF);
  const { note, end } = start();
  note(state);
  phone.isGone = true;
  await end(state);
  expect([told.mock.calls, stored.size]).toEqual([[], 0]);
});

test('a host who goes last, after a night asleep, tells of the meeting as it was', async () => {
  const { phone, told, start, state } = setUp(SELF);
  const { note, end } = start();
  const guest = { ...state.members[0], did: HOST, isSelf: false } as (typeof state.members)[number];
  note({ ...state, members: [...state.members, guest] });
  phone.now = 36_000_000;
  await end(state);
  expect(told.mock.calls).toEqual([[GROUP, { ...ENDED, participants: 2 }]]);
});
