import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import type { callActions } from '@/services/call/device-store/call-store';
import type * as ConferenceControl from './conference-control';
import type * as ConferenceMedia from './conference-media';
import type * as ConferenceStore from './conference-store';
import type { ConferenceState } from './conference-store';
import type { TellGroup } from './create-tell-group';
import type * as ConferenceSessions from './sessions/conference-sessions';

interface HostRequest {
  groupId: string;
  mediaType: ConferenceState['mediaType'];
  self: { did: Did; name: string };
}

interface ConferenceActionsPorts {
  store: Pick<typeof ConferenceStore, 'beginConference' | 'conferenceState' | 'endConference'>;
  control: Pick<typeof ConferenceControl, 'bindConference' | 'sendConferenceLeave'>;
  sessions: Pick<typeof ConferenceSessions, 'startGroupMeeting'>;
  callActions: Pick<typeof callActions, 'makeWayForMeeting'>;
  loadMedia(): Promise<Pick<typeof ConferenceMedia, 'disconnectEndedConference'>>;
  tellGroup: TellGroup;
}

export function createConferenceActions(ports: ConferenceActionsPorts) {
  const { store, control, sessions, callActions, loadMedia, tellGroup } = ports;

  async function releaseMedia(meetingId: string): Promise<void> {
    const { disconnectEndedConference } = await loadMedia();
    // If another meeting has begun while the media module was loading, its sound and video must
    // stay connected.
    if (!store.conferenceState().meetingId) await disconnectEndedConference(meetingId);
  }

  return {
    /**
     * Starts a meeting in a group, tells the group, and returns the meeting's id. Sound and video
     * are connected afterwards. If that fails, the meeting ends with a reason.
     */
    async host({ groupId, mediaType, self }: HostRequest): Promise<string> {
      const { did } = self;
      await callActions.makeWayForMeeting();
      const started = await sessions.startGroupMeeting({ groupId, mediaType, selfDid: did });
      const { meetingIdStr: meetingId, runtime, startedAt, media } = started;
      control.bindConference(runtime);
      store.beginConference(meetingId, startedAt, self, did, groupId, { mediaType });
      const about = { hostDid: did, durationSec: 0, participants: 0, mediaType };
      const isOn = () => store.conferenceState().meetingId === meetingId;
      void tellGroup(groupId, { kind: 'started', ...about }, isOn);
      media.catch((error) => {
        logFailure('[conference-actions] 主持人入房失败,结束本地会议:')(error);
        if (store.conferenceState().meetingId !== meetingId) return;
        store.endConference('发起会议失败', 'host-media-failed');
      });
      return meetingId;
    },

    /**
     * Leaves the meeting. Resolves when microphone and camera are free for another one. Never
     * fails. `source` is logged.
     */
    async leave(source = 'leave-action'): Promise<void> {
      const { meetingId } = store.conferenceState();
      void control.sendConferenceLeave();
      store.endConference(undefined, source);
      if (!meetingId) return;
      await releaseMedia(meetingId).catch(
        logFailure('[conference-actions] media drop after leave failed:'),
      );
    },
  };
}
