import { equalBytes } from '@noble/curves/utils.js';
import { meetingIdBytes } from '@/services/call-media/media-crypto';
import type * as ConferenceRuntimes from '@/services/conference/conference-runtime';
import type { ConferenceRuntime } from '@/services/conference/create-conference-runtime';
import type { GroupMeetingInvite } from '@/services/conference/invites/group-invites';
import type { GroupMeetingSession } from './group-meeting-session';

export interface JoinRequest {
  invite: GroupMeetingInvite;
  /** The group in whose name the invite rang. Empty if it rang only in the inviter's name. */
  originGroupId: string;
  /** The connection to the invite's meeting. It must already be open. */
  session: GroupMeetingSession;
  /** When the user answered, by the media server's clock. */
  answeredAtMs: number;
  /** Whether the user still wants to join. */
  isCurrent?(): boolean;
}

export interface JoinedMeeting {
  meetingIdStr: string;
  mediaType: 'audio' | 'video';
  runtime: ConferenceRuntime;
}

interface ConferenceJoinPorts {
  runtimes: Pick<typeof ConferenceRuntimes, 'buildConferenceRuntime' | 'discardConferenceRuntime'>;
}

/**
 * Joins a group meeting. If that fails, `session`, the connection to the meeting, stays open for
 * another attempt. It is closed only if setting up the encryption of sound and pictures fails or is
 * cancelled.
 */
export const createConferenceJoin =
  ({ runtimes }: ConferenceJoinPorts) =>
  async (request: JoinRequest): Promise<JoinedMeeting> => {
    const { invite, originGroupId, session, answeredAtMs, isCurrent = () => true } = request;
    const { mediaType, sfuApiUrl: apiUrl, sfuWsUrl: wsUrl, sfuPeerId: peerId } = invite;
    const { hostDid, instanceId, inviteWindow, meetingId: meetingIdStr } = invite;
    const snapshot = session.channel.getSnapshot();
    const isBound = snapshot && instanceId && equalBytes(snapshot.instanceId, instanceId);
    if (!apiUrl || !inviteWindow || !isBound) throw new Error('invalid group invitation binding');

    function requireCurrent(): void {
      if (!isCurrent()) throw new Error('conference join canceled');
    }
    await session.join(inviteWindow, answeredAtMs);
    requireCurrent();
    const runtime = runtimes.buildConferenceRuntime({
      ...{ meetingIdStr, hostDid, originGroupId, session, mediaType, isCurrent },
      meetingId: meetingIdBytes(meetingIdStr),
      sfu: { apiUrl, wsUrl, peerId },
    });
    if (!runtime) throw new Error('[conference-join] 无设备会话,无法加入会议');
    try {
      requireCurrent();
      // The secret is copied, because the meeting's `MediaCrypto` keeps the array and may overwrite
      // it, while the invite may be needed for another attempt.
      await runtime.distributor.seedInitialMms(invite.mms.slice(), invite.generation);
      requireCurrent();
    } catch (error) {
      runtimes.discardConferenceRuntime(runtime);
      throw error;
    }
    return { meetingIdStr, mediaType, runtime };
  };
