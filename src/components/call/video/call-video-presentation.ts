import { logFailure } from '@/lib/errors';
import { createSnapshot } from '@/lib/snapshot';
import { type SfuRoom, type SfuTrack, Track } from '@/platform/calls/sfu-media';
import type { SfuVideoView } from '@/platform/calls/sfu-video-view';
import type { LiveKitClient } from '@/services/call-media/media-client';
import { participantsOfDid } from '@/services/call-media/participant-identity';

export interface CallVideoPresentation {
  SfuVideoView: typeof SfuVideoView;
  client: Pick<LiveKitClient, 'raw' | 'onParticipantChange'>;
}

interface PresentationPorts {
  loadView(): Promise<Pick<CallVideoPresentation, 'SfuVideoView'>>;
  loadClient(): Promise<{ liveKitClient: CallVideoPresentation['client'] }>;
}

/** What draws videos. It comes with the first of them, so that a screen without any loads nothing. */
export function createCallVideoPresentation({ loadView, loadClient }: PresentationPorts) {
  const presentation = createSnapshot<CallVideoPresentation | null>(null);

  return {
    peek: presentation.get,
    subscribe: presentation.subscribe,

    async load(): Promise<void> {
      if (presentation.get()) return;
      try {
        const [{ SfuVideoView }, { liveKitClient }] = await Promise.all([loadView(), loadClient()]);
        presentation.set({ SfuVideoView, client: liveKitClient });
      } catch (error) {
        logFailure('[call-video] 原生视频组件不可用,退回占位:')(error);
      }
    },
  };
}

/** The camera of a person, or of this device without a DID. A text says why there is none. */
export function findCamera(room: SfuRoom | null, did: string | undefined): SfuTrack | string {
  if (!room) return 'no-room';
  const people = did
    ? participantsOfDid(room.remoteParticipants.values(), did)
    : [room.localParticipant];
  const cameraOf = (person: (typeof people)[number] | undefined) =>
    person?.getTrackPublication(Track.Source.Camera);

  const person = people.find(cameraOf) ?? people[0];
  if (!person) return `no-participant(在场:${listOf([...room.remoteParticipants.keys()])})`;
  const camera = cameraOf(person);
  if (!camera) {
    const sources = [...person.trackPublications.values()].map(({ source }) => source);
    return `no-publication(该参会者已发布:${listOf(sources)})`;
  }
  if (camera.isMuted) return 'muted(摄像头已关)';
  return camera.track ?? 'not-received';
}

const listOf = (names: string[]): string => names.join(',') || '(none)';

export const callVideo = createCallVideoPresentation({
  loadView: () => import('@/platform/calls/sfu-video-view'),
  loadClient: () => import('@/services/call-media/media-client'),
});
