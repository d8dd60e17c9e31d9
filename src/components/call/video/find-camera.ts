import { type SfuRoom, type SfuTrack, Track } from '@/platform/calls/sfu-media';
import { participantsOfDid } from '@/services/call-media/participant-identity';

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
