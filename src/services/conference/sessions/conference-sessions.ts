import { logFailure } from '@/lib/errors';
import type {
  ConferenceSession,
  ConferenceSessionRequest,
  createConferenceSession,
} from './conference-session';
import type { StartedMeeting, StartRequest } from './create-conference-start';

interface ConferenceSessionsPorts {
  /** Loads the code for meetings. It is large, so that happens only with the first meeting. */
  loadSession(): Promise<{ createConferenceSession: typeof createConferenceSession }>;
}

/** Names a meeting. The id isn't enough, because anybody can copy it for a server of their own. */
type Meeting = Pick<ConferenceSessionRequest, 'meetingId' | 'apiUrl'>;

/**
 * Holds one session for each meeting that this device is connected to:
 *
 *   requested → being created ─ fails → forgotten
 *                             └ open ─ closed here or by the server → forgotten
 *
 * If the meeting is requested again after that, it gets a new session.
 */
export function createConferenceSessions({ loadSession }: ConferenceSessionsPorts) {
  const sessions = new Map<string, Promise<ConferenceSession>>();

  function forget(key: string, session: Promise<ConferenceSession> | undefined): void {
    if (sessions.get(key) === session) sessions.delete(key);
  }

  async function close(key: string, expected?: ConferenceSession): Promise<void> {
    const entry = sessions.get(key);
    if (!entry) return;
    // If the caller names no `expected` session, whichever is open gets closed. It is forgotten at
    // once, so that `openConferenceSession` can create a new one while it closes.
    if (!expected) forget(key, entry);
    try {
      const session = await entry;
      if (expected && session !== expected) return;
      forget(key, entry);
      await session.dispose();
    } catch (error) {
      logFailure('[conference-session] cleanup failed', { key })(error);
    }
  }

  return {
    /**
     * If the meeting already has an open session, returns that one and ignores the request's other
     * fields.
     */
    openConferenceSession(request: ConferenceSessionRequest): Promise<ConferenceSession> {
      const key = keyOf(request);
      const known = sessions.get(key);
      if (known) return known;

      const opening = loadSession().then(({ createConferenceSession }) =>
        createConferenceSession(request, () => forget(key, opening)),
      );
      sessions.set(key, opening);
      opening.catch(() => forget(key, opening));
      return opening;
    },

    /**
     * Disconnects this device from the meeting. If `expected` is given, any other session of the
     * meeting stays open. Never fails.
     */
    closeConferenceSession: (meeting: Meeting, expected?: ConferenceSession): Promise<void> =>
      close(keyOf(meeting), expected),

    async closeAllConferenceSessions(): Promise<void> {
      await Promise.all([...sessions.keys()].map((key) => close(key)));
    },
  };
}

const keyOf = ({ meetingId, apiUrl }: Meeting): string => `${meetingId} ${apiUrl}`;

export const { openConferenceSession, closeConferenceSession, closeAllConferenceSessions } =
  createConferenceSessions({ loadSession: () => import('./conference-session') });

/** Starts a meeting in a group. Resolves before the host's sound and video are connected. */
export async function startGroupMeeting(
  request: Omit<StartRequest, 'openSession'>,
): Promise<StartedMeeting> {
  const { startGroupMeetingWith } = await import('./conference-start');
  return startGroupMeetingWith({ ...request, openSession: openConferenceSession });
}
