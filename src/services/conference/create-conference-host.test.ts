import { expect, test } from 'vitest';
import { MeetingChannelError } from '@/services/meeting/meeting-error';
import { CtrlAction, ResultCode } from '@/services/wire/gen/signal-v1-meeting';
import { createConferenceHost } from './create-conference-host';
import type { ConferenceRuntime } from './create-conference-runtime';
import { HOST, MEETING, startGroupMeeting } from './group-meeting-fixture';

function setUp() {
  const { store, session } = startGroupMeeting();
  const host = createConferenceHost({
    conferenceState: store.conferenceState,
    conferenceRuntime: () => ({ session }) as unknown as ConferenceRuntime,
  });
  return { store, session, host };
}

test('mutes, and unmutes whoever is muted', async () => {
  const { store, session, host } = setUp();
  expect(await host.hostToggleMute(HOST)).toEqual({ ok: false, message: '操作不可用' });
  expect(host.buildConferenceHost('another')).toBe(false);
  expect(host.buildConferenceHost(MEETING)).toBe(true);
  await host.hostToggleMute(HOST);
  store.upsertMember({
    ...{ did: HOST, name: '', isSelf: false, micOn: false, videoOn: false, speaking: false },
    mutedByHost: true,
  });
  await host.hostToggleMute(HOST);
  await host.hostRemove(HOST);
  const { CTRL_ACTION_MUTE, CTRL_ACTION_UNMUTE, CTRL_ACTION_KICK } = CtrlAction;
  expect(session.control.mock.calls.map(([action]) => action)).toEqual([
    CTRL_ACTION_MUTE,
    CTRL_ACTION_UNMUTE,
    CTRL_ACTION_KICK,
  ]);
});

test.each([
  { code: ResultCode.RESULT_CODE_NOT_HOST, message: '你不是主持人' },
  { code: 'TIMEOUT' as const, message: '操作失败，请重试' },
])('refused with $code: $message', async ({ code, message }) => {
  const { session, host } = setUp();
  host.buildConferenceHost(MEETING);
  session.control.mockRejectedValue(new MeetingChannelError(code, 'refused'));
  expect(await host.hostRemove(HOST)).toEqual({ ok: false, message });
});
