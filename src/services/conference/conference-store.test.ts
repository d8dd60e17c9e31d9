import { expect, test, vi } from 'vitest';
import type { Did } from '@/lib/did';
import { didNamed } from '../../../test/did-named';
import { createConferenceStore } from './conference-store';

const [ANN, BOB] = [didNamed('ann'), didNamed('bob')];

const update = (did: Did) => ({
  ...{ did, name: did, isSelf: did === ANN },
  ...{ micOn: true, videoOn: true, speaking: true },
});

function setUp() {
  const pushLog = vi.fn();
  const store = createConferenceStore({ pushLog, serverTimeNow: () => 61_000 });
  const changes = vi.fn();
  store.subscribeConference(changes);
  const memberOf = (did: string) =>
    store.conferenceState().members.find((member) => member.did === did);
  function begin(options?: Parameters<typeof store.beginConference>[5]) {
    store.beginConference('meeting-1234', 1000, { did: ANN, name: '' }, ANN, 'group', options);
    store.upsertMember(update(ANN));
    changes.mockClear();
  }
  return { store, pushLog, changes, memberOf, begin };
}

test('a member keeps its flags until an update names them', () => {
  const { store, memberOf, begin } = setUp();
  begin();
  store.upsertMember(update(BOB));
  store.setMutedByHost(BOB, true);
  store.toggleLocalMute(BOB);
  store.upsertMember({ ...update(BOB), reconnecting: true });
  const flags = { mutedByHost: true, locallyMuted: true, reconnecting: true, weak: false };
  expect(memberOf(BOB)).toMatchObject(flags);
  store.setSpeaking([ANN, BOB]);
  expect([memberOf(ANN)?.speaking, memberOf(BOB)?.speaking]).toEqual([true, false]);
});

test('the end leaves nothing but its reason', () => {
  const { store, pushLog, begin } = setUp();
  store.endConference('早已结束');
  expect(pushLog).not.toHaveBeenCalled();
  begin({ mediaType: 'video' });
  expect(store.conferenceState().endedReason).toBeNull();
  store.endConference('通话已中断', 'test');
  const ctx = { source: 'test', meeting: 'meeting-', isHost: true, videos: 1, elapsedMs: 60_000 };
  expect(pushLog.mock.lastCall?.[3].ctx).toMatchObject(ctx);
  const rest = { meetingId: '', members: [], mediaType: 'audio', endedReason: '通话已中断' };
  expect(store.conferenceState()).toMatchObject(rest);
});

test('what changes nothing is told to nobody', () => {
  const { store, changes, begin } = setUp();
  begin({ seededFromInvite: true });
  store.setConferenceSfu(null);
  store.setConferenceConn('idle');
  store.setConferenceCameraFacing('another', 'back');
  store.removeMember(BOB);
  store.toggleLocalMute(BOB);
  store.setSpeaking([ANN]);
  expect(changes).not.toHaveBeenCalled();
  store.markConferenceJoined();
  store.markConferenceJoined();
  expect(changes).toHaveBeenCalledTimes(1);
});
