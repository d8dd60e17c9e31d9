import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { usePersonName, usePersonNameResolver } from '@/hooks/use-person';
import { FAILURE, type ShowToast } from '@/hooks/use-toast';
import { type Did, shortDid } from '@/lib/did';
import { pause } from '@/lib/wait';
import { connectConference } from '@/services/conference/conference-media';
import {
  beginConference,
  conferenceState,
  endConference,
  isMeetingHidden,
  setConferenceConn,
} from '@/services/conference/conference-store';
import {
  clearPendingInvite,
  joinPendingInvite,
  usePendingInvite,
} from '@/services/conference/invites/pending-conference-invites';
import { isProvenMember } from '@/services/conference/proven-members';
import { useAuth } from '@/state/chats';
import { getGroupMembers } from '@/state/groups';
import type { ShownConference } from './use-shown-conference';

/**
 * How long to wait before connecting sound and video again. This repeats by itself, because the
 * user has no button for it.
 */
const RETRY_MS = 2000;

interface Options {
  shown: ShownConference;
  /** Whether the screen was opened for an invitation. */
  isInvited: boolean;
  showToast: ShowToast;
  /** Called when sound and video are connected, unless the user has left the screen. */
  onConnected: () => void;
}

/**
 * How a user gets into a meeting:
 *
 *   invited ── join ──► joined ── sound and video ──► in the meeting
 *      └── ignore ──► gone      host ───┘        └── the room is full ──► gone
 *
 * The host has joined from the start. A user who comes back from the small window is already in the
 * meeting.
 */
export function useConferenceJoin({ shown, isInvited, showToast, onConnected }: Options) {
  const { conference, isElsewhere } = shown;
  const { meetingId, seededFromInvite } = conference;
  const pending = usePendingInvite();
  const { did } = useAuth();
  const name = usePersonName(did);
  const nameOf = usePersonNameResolver();
  const [invitedTo = ''] = useState(pending?.invite.meetingId);
  const [isJoining, setJoining] = useState(false);
  const [hasTried, setTried] = useState(false);
  const [isFull, setFull] = useState(false);
  const [hasMediaAnswer, setMediaAnswer] = useState(conference.conn !== 'idle');

  // Whether the user is in the meeting now. The state `joined` below stays true after the meeting's
  // end, until the screen is closed.
  const isInside = meetingId !== '' && !seededFromInvite;
  const [joined, setJoined] = useState(isInside);
  if (isInside && !joined) setJoined(true);

  const hasSeeded = useRef(false);
  useEffect(() => {
    if (!isInvited || !pending || !did || hasSeeded.current) return;
    hasSeeded.current = true;
    const { invite, originGroupId, inviterDid, invited } = pending;
    if (conferenceState().meetingId === invite.meetingId) return;
    console.log(`[conference] CV33 播种(仅为渲染,未加入) meeting=${invite.meetingId.slice(0, 8)}`);
    beginConference(invite.meetingId, invite.ts, { did, name }, invite.hostDid, originGroupId, {
      ...{ seededFromInvite: true, inviterDid, invited },
      mediaType: invite.mediaType,
    });
  }, [isInvited, pending, did, name]);

  /** Names a member in notices, by the people who are proven at that moment. */
  function memberName(member: Did): string {
    const now = conferenceState();
    const isProven = isProvenMember(member, now, getGroupMembers(now.groupId));
    return isProven ? nameOf(member) : shortDid(member);
  }

  async function connect(id: string): Promise<void> {
    while (conferenceState().meetingId === id) {
      const result = await connectConference(id, memberName);
      if (conferenceState().meetingId !== id) return;
      setMediaAnswer(true);
      // A user who has left the screen must not be asked for their camera.
      if (result === 'ok') return conferenceState().minimized ? undefined : onConnected();
      if (result === 'room-full') return setFull(true);
      setConferenceConn('reconnecting');
      await pause(RETRY_MS);
    }
  }

  async function join(): Promise<void> {
    if (isJoining || isElsewhere) return;
    setJoining(true);
    if (!(await joinPendingInvite(invitedTo))) showToast('加入会议失败,请重试', FAILURE);
    // If the user closed the screen while joining, the meeting continues in a small window. The
    // screen's effects no longer run then, so sound and video have to be connected here.
    else if (isMeetingHidden(conferenceState())) void connect(conferenceState().meetingId);
    setJoining(false);
    setTried(true);
  }

  // The user has accepted outside the app, for example in a notification, or was in the meeting
  // before a reload of the page. Only the invitation itself can say so, never the page's address:
  // otherwise a link could make somebody join.
  const isAccepted = isInvited && !joined && pending?.autoJoin === true;
  const hasAccepted = useRef(false);
  const accept = useEffectEvent(join);
  useEffect(() => {
    if (!isAccepted || hasAccepted.current) return;
    hasAccepted.current = true;
    void accept();
  }, [isAccepted]);

  const enter = useEffectEvent(() => connect(meetingId));
  const hasConnected = useRef(hasMediaAnswer);
  const mayConnect = joined && !isElsewhere && meetingId !== '';
  useEffect(() => {
    if (!mayConnect || hasConnected.current) return;
    hasConnected.current = true;
    void enter();
  }, [mayConnect]);

  return {
    joined,
    isJoining,
    /** Whether to hide the meeting until the first attempt to connect sound and video is over. */
    isEntering: isInvited && !isElsewhere && (joined ? !hasMediaAnswer : isAccepted && !hasTried),
    join,

    ignore(): void {
      clearPendingInvite();
      if (conferenceState().meetingId) endConference(undefined, 'invite-ignore');
    },

    isFull,
    leaveFullRoom(): void {
      setFull(false);
      endConference(undefined, 'room-full-dismissed');
    },
  };
}
