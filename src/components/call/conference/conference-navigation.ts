import { isCallRoute } from '@/services/call/view/call-entry-rules';
import { shouldOpenConferenceInvite } from '@/services/call/view/call-overlay-rules';
import type { LocalCallView } from '@/services/call/view/local-call-view';
import type { PendingConferenceInvite } from '@/services/conference/invites/pending-invite-state';

type Invite = Pick<PendingConferenceInvite, 'autoJoin'> & {
  invite: Pick<PendingConferenceInvite['invite'], 'meetingId'>;
};

interface InviteStep<Pending extends Invite> {
  /** The invite that was dealt with last. */
  prev: Pending | null;
  invite: Pending | null;
  pathname: string;
  systemOwnsIncoming: boolean;
  /** It may still be answered. */
  fresh: boolean;
  view: LocalCallView;
}

/** Whoever talks to others isn't taken away from them. */
export const liveCallHoldsOffInvite = ({ calls }: LocalCallView, meetingId: string): boolean =>
  calls.some(({ key, stage }) => key !== meetingId && (stage === 'connecting' || stage === 'live'));

/** Whether the screen of an invite opens by itself: once, and not over another call. */
export function conferenceInviteNavStep<Pending extends Invite>(
  step: InviteStep<Pending>,
): { open: boolean; prev: Pending | null } {
  const { prev, invite, pathname, systemOwnsIncoming, view } = step;
  if (invite && liveCallHoldsOffInvite(view, invite.invite.meetingId)) {
    return { open: false, prev: invite };
  }
  const isKeptBack = isCallRoute(pathname) || (systemOwnsIncoming && !invite?.autoJoin);
  if (isKeptBack) return { open: false, prev };
  return { open: shouldOpenConferenceInvite(step), prev: invite };
}

const NO_WAY_BACK = ['/call', '/login', '/register', '/pair'];
const NO_WAY_BACK_EXACTLY = ['', '/', '/welcome', '/sync', '/zklogin'];

/** Where the screen of an invite leads when it closes: below it may be a page that is over. */
export const conferenceReturnTarget = (pathname: string): 'previous' | 'chats' =>
  NO_WAY_BACK_EXACTLY.includes(pathname) || NO_WAY_BACK.some((start) => pathname.startsWith(start))
    ? 'chats'
    : 'previous';
