import { isCallRoute } from '@/services/call/view/call-entry-rules';
import { shouldOpenConferenceInvite } from '@/services/call/view/call-overlay-rules';
import type { LocalCallView } from '@/services/call/view/local-call-view';
import type { PendingConferenceInvite } from '@/services/conference/invites/pending-invite-state';

type Invite = Pick<PendingConferenceInvite, 'autoJoin'> & {
  invite: Pick<PendingConferenceInvite['invite'], 'meetingId'>;
};

interface InviteStep<Pending extends Invite> {
  /** The last invitation for which the app has decided whether to open the invitation's screen. */
  prev: Pending | null;
  invite: Pending | null;
  pathname: string;
  systemOwnsIncoming: boolean;
  /** Whether it isn't too late to open the invitation's screen. */
  fresh: boolean;
  view: LocalCallView;
}

/** Whether a running call keeps the invitation's screen from opening by itself. */
export const liveCallHoldsOffInvite = ({ calls }: LocalCallView, meetingId: string): boolean =>
  calls.some(({ key, stage }) => key !== meetingId && (stage === 'connecting' || stage === 'live'));

/**
 * Whether an invitation's screen opens by itself now. It does so only once, and never on top of
 * another call.
 */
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

/**
 * Where the user goes from an invitation's screen after another of their devices has joined the
 * meeting. The page below it can't be shown again if it belongs to a call or a sign-in that is
 * over.
 */
export const conferenceReturnTarget = (pathname: string): 'previous' | 'chats' =>
  NO_WAY_BACK_EXACTLY.includes(pathname) || NO_WAY_BACK.some((start) => pathname.startsWith(start))
    ? 'chats'
    : 'previous';
