import { expect, test, vi } from 'vitest';
import { decodeMeetingId } from '@/services/crypto';
import type { CallEventHandler } from '@/services/relay/dispatch/call-signal-intake';
import { InviteWindow } from '@/services/wire/gen/signal-v1-meeting';
import { createConferenceRuntimes } from './create-conference-runtime';
import { BOB, GROUP, HOST, MEETING, startGroupMeeting } from './group-meeting-fixture';

const MMS = new Uint8Array(32).fill(3);
const SFU = { wsUrl: 'wss://sfu', peerId: 'peer', apiUrl: 'https://sfu/sfu/v1' };

function setUp() {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { session } = startGroupMeeting();
  session.invite.mockResolvedValue(InviteWindow.fromPartial({ startedAtMs: 5n }));
  const setMeetingDirectHandler = vi.fn<(handler: CallEventHandler | null) => void>();
  const calls = { warmInvite: vi.fn(), groupInviteDirect: vi.fn(async () => 1) };
  const runtimes = createConferenceRuntimes({
    relay: { calls, setMeetingDirectHandler },
    media: { rawKeyProvider: null, silenceCallAudio: vi.fn() },
    nowMonotonic: () => 0,
  });
  const build = () =>
    runtimes.buildConferenceRuntime({
      ...{ meetingIdStr: MEETING, meetingId: decodeMeetingId(MEETING), hostDid: HOST },
      ...{ originGroupId: GROUP, sfu: SFU, session, mediaType: 'video' },
    });
  const receive = async (signal: object, event: object = {}) =>
    setMeetingDirectHandler.mock.lastCall?.[0]?.({
      ...{ type: 'call.group_invite', mediaType: 'video', peerDid: BOB, fromSelf: false },
      signal: {
        ...{ meetingId: MEETING, ts: 5, mms: MMS, sfuWsUrl: SFU.wsUrl, sfuPeerId: SFU.peerId },
        ...signal,
      },
      notificationRef: '',
      ...event,
    });
  return { session, calls, runtimes, build, receive };
}

test.each([
  { channel: 'group' as const, groupId: GROUP },
  { channel: 'direct' as const, groupId: undefined },
])('invites over "$channel", once there are keys', async ({ channel, groupId }) => {
  const { session, calls, build } = setUp();
  const runtime = build();
  expect(await runtime?.inviteDirect(BOB, channel)).toBe(false);
  expect(session.invite).not.toHaveBeenCalled();
  await runtime?.distributor.seedInitialMms(MMS, 2);
  expect(await runtime?.inviteDirect(BOB, channel)).toBe(true);
  const invite = { meetingId: MEETING, mms: MMS, generation: 2, groupId, sfuApiUrl: SFU.apiUrl };
  expect(calls.groupInviteDirect).toHaveBeenCalledWith(
    BOB,
    'video',
    expect.objectContaining({ ...invite, hostDid: new Uint8Array(16).fill(0x22) }),
  );
});

test('a runtime makes room for the next one before it is disposed', async () => {
  const { session, runtimes, build } = setUp();
  const first = build();
  runtimes.detachConferenceRuntime('another')();
  expect(runtimes.conferenceRuntime()).toBe(first);
  const dispose = runtimes.detachConferenceRuntime(MEETING);
  const next = build();
  expect(session.runtime.dispose).not.toHaveBeenCalled();
  dispose();
  if (first) runtimes.discardConferenceRuntime(first);
  expect(runtimes.conferenceRuntime()).toBe(next);
  expect(session.runtime.dispose).toHaveBeenCalledTimes(2);
});

test('an invitation rings unless it came to the whole group', async () => {
  const { runtimes, receive } = setUp();
  const onInvite = vi.fn();
  runtimes.installMeetingListener(onInvite);
  await receive({}, { type: 'call.group_rekey' });
  await receive({}, { groupId: GROUP });
  expect(onInvite).not.toHaveBeenCalled();
  await receive({});
  expect(onInvite).toHaveBeenCalledWith(expect.objectContaining({ peerDid: BOB }));
});
