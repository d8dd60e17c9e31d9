import { expect, test, vi } from 'vitest';
import {
  EndReason,
  JoinAck,
  MeetingState,
  PeerEvent,
  PeerEventKind,
} from '@/services/wire/gen/signal-v1-meeting';
import { createConferenceAuthority } from './conference-authority';
import { BOB, HOST, ME, SELF, startGroupMeeting } from './group-meeting-fixture';

function setUp() {
  const meeting = startGroupMeeting();
  const announce = vi.fn();
  const onMutedByHost = vi.fn();
  const authority = createConferenceAuthority({ store: meeting.store });
  const bind = () =>
    authority.bindConferenceAuthority({
      session: meeting.session,
      resolveName: (did) => did.slice(-1),
      ...{ announce, onMutedByHost },
    });
  return { ...meeting, authority, bind, announce, onMutedByHost };
}

test('the server says who is there and who may speak, but not who hosts', () => {
  const { store, members, say, bind, announce } = setUp();
  bind();
  say([{ did: SELF }, { did: BOB, connected: false }]);
  // Bob is a member but hasn't entered the room yet, so he isn't reconnecting.
  expect(members()[1]).toMatchObject({ did: BOB, reconnecting: false });
  say([{ did: SELF }, { did: BOB, publishAllowed: false }], { ownerDid: SELF });
  expect(store.conferenceState().hostDid).toBe(HOST);
  expect(members().map(({ did, mutedByHost }) => [did, mutedByHost])).toEqual([
    [SELF, false],
    [BOB, true],
  ]);
  say([{ did: SELF }, { did: BOB, connected: false }]);
  expect(members()[1]).toMatchObject({ mutedByHost: false, reconnecting: true, speaking: false });
  say([{ did: SELF }]);
  expect(announce.mock.calls).toEqual([
    ['2', 'left'],
    ['3', 'joined'],
    ['3', 'left'],
  ]);
});

test('the user learns when the host mutes them', () => {
  const { say, bind, onMutedByHost } = setUp();
  bind();
  for (const publishAllowed of [false, false, true]) say([{ did: SELF, publishAllowed }]);
  expect(onMutedByHost.mock.calls).toEqual([[true], [false]]);
});

const ENDED = { state: MeetingState.MEETING_STATE_ENDED };

test.each([
  { why: 'the host left', fields: { ...ENDED, endReason: EndReason.END_REASON_HOST_LEFT } },
  {
    why: 'the host is gone',
    fields: { ...ENDED, endReason: EndReason.END_REASON_HOST_DISCONNECTED },
    text: '主持人已离线，会议已结束',
  },
  { why: 'this device is no member any more', present: [{ did: HOST }] },
])('over, because $why', ({ fields, text, present = [{ did: SELF }] }) => {
  const { store, say, bind } = setUp();
  bind();
  say(present, fields);
  const { meetingId, endedReason } = store.conferenceState();
  expect([meetingId, endedReason]).toEqual(['', text ?? null]);
});

test('whoever is removed is told so, and a lost channel ends the meeting', () => {
  const removed = setUp();
  removed.bind();
  const kicked = (did: string) =>
    PeerEvent.fromPartial({ kind: PeerEventKind.PEER_EVENT_KIND_KICKED, device: { did } });
  removed.send({ peer: kicked(BOB) });
  expect(removed.store.conferenceState().meetingId).not.toBe('');
  removed.send({ peer: kicked(SELF) });
  removed.setStatus('closed');
  expect(removed.store.conferenceState().endedReason).toBe('你已被主持人移出会议');

  const cutOff = setUp();
  cutOff.bind();
  cutOff.setStatus('closed');
  expect(cutOff.store.conferenceState().endedReason).toBe('通话已中断');

  const backTooLate = setUp();
  backTooLate.bind();
  vi.spyOn(backTooLate.session, 'ownMember').mockReturnValue(undefined);
  backTooLate.send({ joinAck: JoinAck.fromPartial({}) });
  expect(backTooLate.store.conferenceState().endedReason).toBe('通话已中断');
});

test('says nothing of another meeting, nor after it was unbound', () => {
  const { store, members, say, bind, authority } = setUp();
  const unbind = bind();
  unbind();
  expect(authority.conferenceAuthority()).toBeNull();
  say([]);
  expect(members()).toHaveLength(2);
  bind();
  store.beginConference('another', 0, ME, SELF);
  say([]);
  expect(store.conferenceState().meetingId).toBe('another');
});
