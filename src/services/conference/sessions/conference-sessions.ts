import { logFailure } from '@/lib/errors';
import type {
  ConferenceSession,
  ConferenceSessionRequest,
  CreateConferenceSession,
} from './create-conference-session';
import type { StartedMeeting, StartRequest } from './create-conference-start';

interface ConferenceSessionsPorts {
  /** Loads the code for meetings. It is large, so that happens only with the first meeting. */
  loadSession(): Promise<{ createConferenceSession: CreateConferenceSession }>;
}

/**
 * Holds one session for each meeting to whose server this device is connected:
 *
 *   open → being made ─ fails → gone
 *                     └ open ─ closed here or by the server → gone; `open` makes a new one
 */
export function createConferenceSessions({ loadSession }: ConferenceSessionsPorts) {
  const sessions = new Map<string, Promise<ConferenceSession>>();

  function forget(meetingId: string, session: Promise<ConferenceSession> | undefined): void {
    if (sessions.get(meetingId) === session) sessions.delete(meetingId);
  }

  async function closeConferenceSession(
    meetingId: string,
    expected?: ConferenceSession,
  ): Promise<void> {
    const entry = sessions.get(meetingId);
    if (!entry) return;
    // The session is forgotten before the first wait, so that a call of `openConferenceSession` in
    // the meantime creates a new one.
    if (!expected) forget(meetingId, entry);
    try {
      const session = await entry;
      if (expected && session !== expected) return;
      forget(meetingId, entry);
      await session.dispose();
    } catch (error) {
      logFailure('[conference-session] cleanup failed', { meetingId })(error);
    }
  }

  return {
    /**
     * If the meeting already has an open session, returns that one and ignores the request's other
     * fields.
     */
    openConferenceSession(request: ConferenceSessionRequest): Promise<ConferenceSession> {
      const { meetingId } = request;
      const known = sessions.get(meetingId);
      if (known) return known;

      const opening = loadSession().then(({ createConferenceSession }) =>
        createConferenceSession(request, () => forget(meetingId, opening)),
      );
      sessions.set(meetingId, opening);
      opening.catch(() => forget(meetingId, opening));
      return opening;
    },

    /** If `expected` is given, the meeting is closed only if that is its session. Never fails. */
    closeConferenceSession,

    async closeAllConferenceSessions(): Promise<void> {
      await Promise.all([...sessions.keys()].map((meetingId) => closeConferenceSession(meetingId)));
    },
  };
}

export const { openConferenceSession, closeConferenceSession, closeAllConferenceSessions } =
  createConferenceSessions({ loadSession: () => import('./conference-session') });

/** Starts a meeting in a group. Resolves before the host's sound and video are connected. */
export async function startGroupMeeting(
  request: Omit<StartRequest, 'openSession'>,
): Promise<StartedMeeting> {
  const { startGroupMeetingWith } = await import('./conference-start');
  return startGroupMeetingWith({ ...request, openSession: openConferenceSession });
}
