import { expect, test, vi } from 'vitest';
import { MEETING_CTRL_KIND } from '@/services/relay/call-signal';
import { createConferenceControl } from './conference-control';
import { createConferenceStore } from './conference-store';

const [HOST, SELF, BOB] = ['did:zq:host', 'did:zq:self', 'did:zq:bob'];
const { LEAVE, MUTE, UNMUTE, REMOVE } = MEETING_CTRL_KIND;

function setUp() {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const store = createConferenceStore({ pushLog() {}, serverTimeNow: () => 0 });
  const member = (did: string) => ({
    ...{ did, name: did, isSelf: false, micOn: true, videoOn: false, speaking: false },
  });
  store.beginConference('meeting', 0, { did: SELF, name: '' }, HOST);
  store.upsertMember(member(HOST));
  store.upsertMember(member(BOB));
  const control = createConferenceControl({ store });
  const dids = () => store.conferenceState().members.map(({ did }) => did);
  const muted = () =>
    store.conferenceState().members.flatMap(({ did, mutedByHost }) => (mutedByHost ? did : []));
  return { store, control, dids, muted };
}

test.each([
  { says: 'the host leaves', kind: LEAVE, from: HOST, left: [] },
  { says: 'somebody leaves', kind: LEAVE, from: BOB, left: [SELF, HOST] },
  { says: 'the host removes Bob', kind: REMOVE, from: HOST, target: BOB, left: [SELF, HOST] },
  { says: 'the host removes me', kind: REMOVE, from: HOST, target: SELF, left: [] },
  { says: 'Bob removes me', kind: REMOVE, from: BOB, target: SELF, left: [SELF, HOST, BOB] },
])('$says: $left.length stay', ({ kind, from, target = '', left }) => {
  const { control, dids } = setUp();
  control.applyConferenceCtrl({ kind, from, target });
  expect(dids()).toEqual(left);
});

test('only the host mutes, and tells who is muted', () => {
  const { store, control, muted } = setUp();
  control.applyConferenceCtrl({ kind: MUTE, from: BOB, target: SELF });
  expect(muted()).toEqual([]);
  control.applyConferenceCtrl({ kind: MUTE, from: HOST, target: BOB });
  expect([muted(), store.conferenceState().notice]).toEqual([[BOB], null]);
  control.applyConferenceCtrl({ kind: MUTE, from: HOST, target: SELF });
  expect(store.conferenceState().notice?.text).toBe('你已被主持人静音');
  control.applyConferenceCtrl({ kind: UNMUTE, from: HOST, target: SELF });
  expect([muted(), store.conferenceState().notice?.text]).toEqual([[BOB], '主持人已解除你的静音']);
});

test('leaving is tried twice and never fails, and others can wait for it', async () => {
  const { control } = setUp();
  const send = vi.fn().mockRejectedValue(new Error('offline'));
  await control.sendConferenceLeave();
  control.bindConferenceCtrl({ send });
  void control.sendConferenceLeave();
  control.bindConferenceCtrl(null);
  await control.conferenceLeaveSettled();
  expect(send.mock.calls).toEqual([[LEAVE], [LEAVE]]);
});
