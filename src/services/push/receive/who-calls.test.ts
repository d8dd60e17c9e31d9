import { expect, test } from 'vitest';
import { canonicalDid } from '@/lib/did';
import type { ConferenceState } from '@/services/conference/conference-store';
import type { PendingConferenceInvite } from '@/services/conference/invites/pending-invite-state';
import { createIncomingCaller } from './create-incoming-caller';
import { createMeetingStance } from './meeting-stance';
import { pushTitleName } from './push-title-name';

const ANN = canonicalDid('a'.repeat(32));
const BEN = canonicalDid('b'.repeat(32));

const inviteTo = (meetingId: string, more: Partial<PendingConferenceInvite> = {}) =>
  ({
    ...{ invite: { meetingId }, inviterDid: BEN, originGroupId: 'g', autoJoin: false },
    ...more,
  }) as PendingConferenceInvite;

test.each<[string, Partial<ConferenceState>, PendingConferenceInvite | null, boolean]>([
  ['a meeting that only mirrors an old invite', { seededFromInvite: true }, null, false],
  ['one that mirrors an invite', { seededFromInvite: true }, inviteTo('m'), true],
  ['one that the phone is invited to again', {}, inviteTo('m'), true],
  ['one while another invites', {}, inviteTo('n'), false],
  ['an invite alone', { meetingId: '' }, inviteTo('n'), true],
])('what %s means', (_, conference, invite, isInvited) => {
  const ringing = { now: true };
  const { meetingRingingNow, meetingInviteForAction } = createMeetingStance({
    conferenceState: () => ({ meetingId: 'm', seededFromInvite: false, ...conference }),
    conferenceInviteRinging: () => ringing.now,
    pendingInvite: () => invite,
    serverTimeNow: () => 0,
  });
  expect(meetingRingingNow()).toBe(isInvited);
  ringing.now = false;
  expect(meetingRingingNow()).toBe(false);
  // An invite can still be answered when it no longer rings.
  expect(meetingInviteForAction()).toBe(isInvited ? invite : null);
});

test('a call is from its peer, a meeting from whoever invites, in their group', () => {
  const phone = { call: { meetingId: 'm', peerDid: ANN }, invite: inviteTo('n'), group: 'Walks ' };
  const { incomingCallerIdentity } = createIncomingCaller({
    currentCallState: () => phone.call,
    pendingInvite: () => phone.invite,
    getPeerCard: (did) => (did === ANN ? { nickname: 'Ann' } : undefined) as never,
    lookUpNameForOthers: async () => '',
    getConversations: () => [{ kind: 'group', groupId: 'g', name: phone.group }] as never,
  });
  expect(incomingCallerIdentity('m')).toEqual({ did: ANN, nickname: 'Ann' });
  expect(incomingCallerIdentity('n')).toEqual({ did: BEN, groupName: 'Walks' });
  phone.invite = inviteTo('n', { inviterDid: ANN });
  phone.group = ' ';
  expect(incomingCallerIdentity('n')).toEqual({ did: ANN, nickname: 'Ann' });
  expect(incomingCallerIdentity('o')).toBeNull();
});

test('a notification names the group, else the person as the user knows them', () => {
  const names = [
    pushTitleName({ did: ANN, nickname: 'Ann', groupName: ' Walks ' }, { remark: 'Sis' }),
    pushTitleName({ did: ANN, nickname: 'Ann' }, { remark: 'Sis' }),
    pushTitleName({ did: ANN, nickname: 'Ann', username: 'ann' }, {}),
    pushTitleName({ did: ANN, username: 'ann' }, null),
    pushTitleName({ did: ANN }, null),
    pushTitleName(null, { remark: 'Sis' }),
  ];
  expect(names).toEqual(['Walks', 'Sis', 'Ann', '@ann', 'aaa…aaa', undefined]);
});
