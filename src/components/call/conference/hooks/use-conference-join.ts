import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { usePersonName, usePersonNameResolver } from '@/hooks/use-person';
import { FAILURE, type ShowToast } from '@/hooks/use-toast';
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
import { useAuth } from '@/state/chats';
import type { ShownConference } from './use-shown-conference';

/** Whoever is in a meeting without sound and picture can do nothing about it themselves. */
const RETRY_MS = 2000;

interface Options {
  shown: ShownConference;
  /** The screen was opened for an invitation. */
  isInvited: boolean;
  showToast: ShowToast;
  /** Once sound and picture are connected. */
  onConnected: () => void;
}

/**
 * The way into the meeting:
 *
 *   invited ── join ──► joined ── sound and picture ──► in it
 *      └── ignore ──► gone      host ───┘        └── the room is full ──► gone
 *
 * Whoever comes back to a meeting is in it already.
 */
export function useConferenceJoin({ shown, isInvited, showToast, onConnected }: Options) {
  const { conference, isElsewhere } = shown;
  const { meetingId, seededFromInvite } = conference;
  const pending = usePendingInvite();
  const { did } = useAuth();
  const name = usePersonName(did);
  const nameOf = usePersonNameResolver();
  const [isJoining, setJoining] = useState(false);
  const [hasTried, setTried] = useState(false);
  const [isFull, setFull] = useState(false);
  const [hasMediaAnswer, setMediaAnswer] = useState(conference.conn !== 'idle');

  // It stays so when the meeting ends, until the screen has gone.
  const isInside = meetingId !== '' && !seededFromInvite;
  const [joined, setJoined] = useState(isInside);
  if (isInside && !joined) setJoined(true);

  const hasSeeded = useRef(false);
  useEffect(() => {
    if (!isInvited || !pending || !did || hasSeeded.current) return;
    hasSeeded.current = true;
    const { invite, originGroupId } = pending;
    if (conferenceState().meetingId === invite.meetingId) return;
    console.log(`[conference] CV33 播种(仅为渲染,未加入) meeting=${invite.meetingId.slice(0, 8)}`);
    beginConference(invite.meetingId, invite.ts, { did, name }, invite.hostDid, originGroupId, {
      seededFromInvite: true,
      mediaType: invite.mediaType,
    });
  }, [isInvited, pending, did, name]);

  async function connect(id: string): Promise<void> {
    while (conferenceState().meetingId === id) {
      const result = await connectConference(id, nameOf);
      if (conferenceState().meetingId !== id) return;
      setMediaAnswer(true);
      // Whoever has left the screen meanwhile isn't asked for a camera.
      if (result === 'ok') return conferenceState().minimized ? undefined : onConnected();
      if (result === 'room-full') return setFull(true);
      setConferenceConn('reconnecting');
      await pause(RETRY_MS);
    }
  }

  async function join(): Promise<void> {
    if (isJoining || isElsewhere) return;
    setJoining(true);
    if (!(await joinPendingInvite())) showToast('加入会议失败,请重试', FAILURE);
    // Without the screen nothing else connects sound and picture.
    else if (isMeetingHidden(conferenceState())) void connect(conferenceState().meetingId);
    setJoining(false);
    setTried(true);
  }

  // Accepted outside the app. A link can't accept: only the invitation itself says so.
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
    /** Nothing else is to be seen until sound and picture are there. */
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
