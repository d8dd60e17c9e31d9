import { expect, test, vi } from 'vitest';
import type { Did } from '@/lib/did';
import { createConferenceControl } from './conference-control';
import { createConferenceActions } from './create-conference-actions';
import { GROUP, HOST, ME, SELF, startGroupMeeting } from './group-meeting-fixture';
import type { startGroupMeeting as start } from './sessions/conference-sessions';

function setUp(hostDid: Did) {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { store } = startGroupMeeting();
  store.beginConference('meeting', 1000, ME, hostDid, GROUP);
  const records = vi.fn(async () => true);
  const disconnectEndedConference = vi.fn(async () => true);
  const startMeeting = vi.fn<typeof start>();
  const actions = createConferenceActions({
    ...{ store, tellGroup: records },
    control: createConferenceControl({ noteInvited() {} }),
    callActions: { makeWayForMeeting: async () => {} },
    sessions: { startGroupMeeting: startMeeting },
    loadMedia: async () => ({ disconnectEndedConference }),
  });
  return { store, actions, records, disconnectEndedConference, startMeeting };
}

test('who leaves gives the media back', async () => {
  const { store, actions, disconnectEndedConference } = setUp(HOST);
  await actions.leave();
  expect(store.conferenceState().meetingId).toBe('');
  expect(disconnectEndedConference).toHaveBeenCalledWith('meeting');
});

test('the next meeting keeps its media', async () => {
  const { store, actions, disconnectEndedConference } = setUp(SELF);
  const left = actions.leave();
  store.beginConference('next', 0, ME, SELF);
  await left;
  expect(disconnectEndedConference).not.toHaveBeenCalled();
});

test('a host without sound and picture has no meeting', async () => {
  const { store, actions, records, startMeeting } = setUp(HOST);
  let fail = (_error: Error) => {};
  const media = new Promise<void>((_, reject) => {
    fail = reject;
  });
  const started = { meetingIdStr: 'new', startedAt: 5, runtime: {}, media, mediaType: 'video' };
  startMeeting.mockResolvedValue(started as unknown as Awaited<ReturnType<typeof start>>);
  const request = { groupId: GROUP, mediaType: 'video', self: ME } as const;
  expect(await actions.host(request)).toBe('new');
  expect(store.conferenceState()).toMatchObject({ meetingId: 'new', hostDid: SELF, startedAt: 5 });
  expect(records).toHaveBeenCalledExactlyOnceWith(
    ...[GROUP, expect.objectContaining({ kind: 'started' }), expect.any(Function)],
  );
  fail(new Error('no way'));
  await vi.waitFor(() => expect(store.conferenceState().endedReason).toBe('发起会议失败'));
});
