import type { Did } from '@/lib/did';
import { NOBODY } from '@/lib/received-values';
import { runningDevices } from '@/platform/calls/silent-room/silent-track';
import { conferenceActions } from '@/services/conference/conference-actions';
import { inviteToConference } from '@/services/conference/conference-control';
import * as host from '@/services/conference/conference-host';
import { connectConference, setConferenceMedia } from '@/services/conference/conference-media';
import { conferenceRuntime } from '@/services/conference/conference-runtime';
import { beginConference, conferenceState } from '@/services/conference/conference-store';
import {
  clearPendingInvite,
  joinPendingInvite,
  pendingInvite,
} from '@/services/conference/invites/pending-conference-invites';
import { loadDeviceSession } from '@/services/e2ee/device-session';
import { createTokenSigner, exchangeToken } from '@/services/sfu/room-token';
import { locateSfu } from '@/services/sfu/sfu-connection';
import { currentIdentity } from '@/state/accounts';
import { profileSnapshot } from '@/state/my-profile';

// The functions of this file do what the screens of group meetings do.

const self = () => ({ did: currentIdentity() ?? NOBODY, name: profileSnapshot().nickname ?? '' });

/** Starts a meeting and returns its id, once the host is in it with the microphone on. */
export async function startMeeting(
  groupId: string,
  mediaType: 'audio' | 'video' = 'audio',
): Promise<string> {
  const meetingId = await conferenceActions.host({ groupId, mediaType, self: self() });
  await enter();
  return meetingId;
}

/**
 * Invites a person in the name of the meeting's group, or only in the user's own. Returns whether
 * the invitation was sent.
 */
export const inviteToMeeting = (did: Did, channel: 'group' | 'direct' = 'group') =>
  inviteToConference(did, channel);

/** The meeting that this phone is invited to. */
export const invitedTo = () => pendingInvite()?.invite.meetingId;

/**
 * Whether the user has accepted the invitation in a notification, so that the meeting's page joins
 * by itself.
 */
export const hasAcceptedInvitation = () => pendingInvite()?.autoJoin;

/**
 * Joins the meeting that this phone is invited to. Returns false if that fails, but throws if only
 * the sound does.
 */
export async function joinMeeting(): Promise<boolean> {
  const pending = pendingInvite();
  if (!pending) return false;
  const { meetingId, ts, hostDid, mediaType } = pending.invite;
  const { inviterDid, invited } = pending;
  const options = { seededFromInvite: true, mediaType, inviterDid, invited };
  beginConference(meetingId, ts, self(), hostDid, pending.originGroupId, options);
  if (!(await joinPendingInvite(meetingId))) return false;
  await enter();
  return true;
}

export const ignoreMeeting = clearPendingInvite;

async function enter(): Promise<void> {
  const connected = await connectConference(conferenceState().meetingId);
  const microphone = await setConferenceMedia('audio', true);
  if (connected !== 'ok' || !microphone.ok)
    throw new Error(`The meeting has no media: ${connected}`);
}

export const meeting = conferenceState;

/** The reason that the user saw at the end of the last meeting. */
export const whyMeetingEnded = () => conferenceState().endedReason;

export const leaveMeeting = (): Promise<void> => conferenceActions.leave();

/** Mutes a member, or lets them speak again. */
export const muteInMeeting = host.hostToggleMute;
export const removeFromMeeting = host.hostRemove;

/** The number of microphones and cameras that are on. */
export const devicesInUse = (): number => runningDevices.size;

/** Returns the ticket with which this phone can enter the meeting's room. */
export async function meetingTicket() {
  const channel = conferenceRuntime()?.session.channel;
  const answer = await channel?.request({ refreshTicket: { operation: channel.operation() } });
  return answer?.result?.ticket;
}

/** Asks the media server for access to the room, without a ticket from the meeting's channel. */
export async function roomToken(meetingId: string) {
  const own = await loadDeviceSession();
  if (!own) throw new Error('nobody is signed in');
  return exchangeToken([await locateSfu()], meetingId, own.did, createTokenSigner(own));
}
