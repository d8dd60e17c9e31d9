import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { createMediaCrypto } from '@/services/call-media/media-crypto';
import type * as ConferenceRuntimes from '@/services/conference/conference-runtime';
import type { ConferenceRuntime } from '@/services/conference/create-conference-runtime';
import type { SfuEndpoint } from '@/services/sfu/sfu-connect';
import type { openConferenceSession } from './conference-sessions';
import { mediaKeyReinjector } from './media-key-reinjector';

export interface StartRequest {
  groupId: string;
  mediaType: 'audio' | 'video';
  selfDid: Did;
  openSession: typeof openConferenceSession;
}

export interface StartedMeeting {
  meetingIdStr: string;
  mediaType: 'audio' | 'video';
  runtime: ConferenceRuntime;
  /** When the meeting started, by the clock of its server. */
  startedAt: number;
  /** Resolves when the host's sound and video are connected. If that fails, the meeting is over. */
  media: Promise<void>;
}

interface ConferenceStartPorts {
  runtimes: Pick<typeof ConferenceRuntimes, 'buildConferenceRuntime' | 'discardConferenceRuntime'>;
  locateSfu(): Promise<SfuEndpoint>;
  /** Empty if nobody is signed in. */
  signedInDid(): Did;
}

export const createConferenceStart =
  ({ runtimes, locateSfu, signedInDid }: ConferenceStartPorts) =>
  async ({ groupId, mediaType, selfDid, openSession }: StartRequest): Promise<StartedMeeting> => {
    const sfu = await locateSfu();
    const { mms, meetingId, meetingIdStr } = createMediaCrypto().newMeetingSecret();
    const { apiUrl, peerId } = sfu;
    const conference = await openSession({ meetingId: meetingIdStr, apiUrl, peerId, create: true });
    const { session } = conference;
    const { connectMedia, dispose } = session.runtime;

    let runtime: ConferenceRuntime | null = null;
    try {
      runtime = runtimes.buildConferenceRuntime({
        ...{ meetingIdStr, meetingId, sfu, session, mediaType },
        hostDid: selfDid,
        originGroupId: groupId,
      });
      if (!runtime) throw new Error('[conference-start] 无设备会话,无法发起会议');
      await runtime.distributor.seedInitialMms(mms, 0);
      // Another identity may have signed in while the meeting was being opened.
      if (session.self.did !== selfDid || signedInDid() !== selfDid) {
        throw new Error('[conference-start] identity changed');
      }
      conference.keys = mediaKeyReinjector(runtime.distributor);
      const media = connectHost(runtime);
      // If the connection fails, `connectHost` ends the meeting. Without this line, there would
      // also be an unhandled rejection if the caller ignores `media`.
      media.catch(() => {});
      const startedAt = Number(session.channel.getSnapshot()?.createdAtMs ?? 0);
      return { meetingIdStr, mediaType, runtime, startedAt, media };
    } catch (error) {
      if (runtime) runtimes.discardConferenceRuntime(runtime);
      await dispose();
      throw error;
    }

    async function connectHost(started: ConferenceRuntime): Promise<void> {
      try {
        await connectMedia();
      } catch (error) {
        logFailure('[conference-start] host media connection failed')(error);
        runtimes.discardConferenceRuntime(started);
        await dispose().catch(logFailure('[conference-start] dispose after media failure failed'));
        throw error;
      }
    }
  };
