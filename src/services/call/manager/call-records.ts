import { serverTimeNow } from '@/core/server-clock';
import type { Did } from '@/lib/did';
import { createBoundedSet } from './bounded-set';
import type { CallEndRecord, CallState } from './call-manager-types';

interface CallRecordsPorts {
  onRecord(record: CallEndRecord): void;
  /** Whether this person may call the user. */
  shouldRing(peer: Did): boolean;
}

export type CallRecords = ReturnType<typeof createCallRecords>;

/** Passes on only one record for each meeting, because several events can report the same end. */
export function createCallRecords({ onRecord, shouldRing }: CallRecordsPorts) {
  const recorded = createBoundedSet();
  let isClosed = false;
  const has = (meetingId: string): boolean => isClosed || recorded.has(meetingId);

  return {
    has,

    write(record: CallEndRecord): void {
      const { meetingId, direction, peerDid } = record;
      if (!meetingId || has(meetingId)) return;
      if (direction === 'incoming' && !shouldRing(peerDid)) {
        console.log(`[call] 来电记录被本端门控拦下,不落库 peer=${peerDid.slice(0, 20)}…`);
        return;
      }
      recorded.add(meetingId);
      onRecord(record);
    },

    /**
     * Adds no more calls to the chat history, because the account is being signed out. An invite
     * that is still being checked is dropped as well.
     */
    close(): void {
      isClosed = true;
    },
  };
}

/** Describes for the chat history how the call ended. */
export const recordOf = (
  { meetingId, peerDid, mediaType, isCaller }: CallState,
  end: Pick<CallEndRecord, 'result' | 'durationMs' | 'handled' | 'notificationRef'> & {
    ts?: number;
  },
): CallEndRecord => ({
  meetingId,
  peerDid,
  mediaType,
  direction: isCaller ? 'outgoing' : 'incoming',
  ts: serverTimeNow(),
  ...end,
});

/** How long the call has been connected. Undefined if it isn't, or if this device doesn't know. */
export const talkedMs = ({ connectedAt }: CallState): number | undefined =>
  connectedAt === undefined ? undefined : Math.max(0, serverTimeNow() - connectedAt);
