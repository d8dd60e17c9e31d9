import {
  ConnectionQuality,
  Encryption_Type,
  type ParticipantInfo,
  type TrackInfo,
  TrackSource,
  TrackType,
} from '@livekit/protocol';
import type { SfuParticipant, SfuPublication, SfuTrack } from '../sfu-media.types';

const SOURCES: { [source in TrackSource]?: string } = {
  [TrackSource.CAMERA]: 'camera',
  [TrackSource.MICROPHONE]: 'microphone',
};

export type Writable<T> = { -readonly [Name in keyof T]: T[Name] };

/** Creates a participant without tracks. The room fills in what the server reports about them. */
export function createPerson<Publication extends SfuPublication>(identity: string) {
  const trackPublications = new Map<string, Publication>();
  const find = (source: string) => [...trackPublications.values()].find((p) => p.source === source);
  const isOn = (source: string) => find(source)?.isMuted === false;

  const person: Writable<SfuParticipant<Publication>> = {
    identity,
    connectionQuality: 'unknown',
    permissions: undefined,
    trackPublications,
    getTrackPublication: find,
    get isMicrophoneEnabled() {
      return isOn('microphone');
    },
    get isCameraEnabled() {
      return isOn('camera');
    },
  };
  return person;
}

export const describeTrack = (info: TrackInfo, track?: SfuTrack): Writable<SfuPublication> => ({
  kind: info.type === TrackType.AUDIO ? 'audio' : 'video',
  source: SOURCES[info.source] ?? 'unknown',
  trackSid: info.sid,
  isMuted: info.muted,
  isEncrypted: info.encryption !== Encryption_Type.NONE,
  track,
});

export const rightsOf = ({ permission }: ParticipantInfo) => ({
  canPublish: permission?.canPublish ?? false,
  canSubscribe: permission?.canSubscribe ?? false,
});

export const qualityName = (quality: ConnectionQuality): string =>
  ConnectionQuality[quality].toLowerCase();
