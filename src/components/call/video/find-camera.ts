import type { Did } from '@/lib/did';
import { type SfuRoom, type SfuTrack, Track } from '@/platform/calls/sfu-media';
import { participantsOfDid } from '@/services/call-media/participant-identity';

/**
 * The video of a person's camera, or of this device's camera if `did` is missing. A string says why
 * there is no video.
 */
export function findCamera(room: SfuRoom | null, did: Did | undefined): SfuTrack | string {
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
