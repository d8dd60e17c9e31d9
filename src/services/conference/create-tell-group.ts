import type { Did } from '@/lib/did';
import { pause } from '@/lib/wait';
import type { MeetingRecord } from '@/services/chat/chat-records';

/**
 * How many times the app tries to tell the group. Right after a start, or while a relay is away, it
 * may not be connected.
 */
const ATTEMPTS = 10;
const PAUSE_MS = 3000;

interface TellGroupPorts {
  /** Empty if nobody is signed in. */
  signedInDid(): Did;
  /** Resolves to whether the message was sent. */
  broadcastGroupMeetingRecord(groupId: string, meeting: MeetingRecord): Promise<boolean>;
  /** Whether this user isn't a member of the group any more. */
  isGroupGone(groupId: string): boolean;
  sleep?(ms: number): Promise<void>;
}

export type TellGroup = ReturnType<typeof createTellGroup>;

/**
 * Tells a group in its host's name that a meeting has started or ended. Resolves to false if the
 * group still has to be told. The attempts end when `isTrue` says that the news is out of date.
 */
export const createTellGroup =
  ({ sleep = pause, ...ports }: TellGroupPorts) =>
  async (
    groupId: string,
    meeting: MeetingRecord,
    isTrue: () => boolean = () => true,
  ): Promise<boolean> => {
    for (let attempt = 1; attempt <= ATTEMPTS; attempt += 1) {
      if (ports.signedInDid() !== meeting.hostDid) return false;
      if (!isTrue() || ports.isGroupGone(groupId)) return true;
      if (await ports.broadcastGroupMeetingRecord(groupId, meeting)) return true;
      await sleep(PAUSE_MS);
    }
    return false;
  };
