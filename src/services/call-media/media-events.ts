import type { Did } from '@/lib/did';
import { createListeners } from '@/lib/listeners';
import type { SfuParticipant, SfuPublication } from '@/platform/calls/sfu-media';
import { MEETING_CAPACITY } from '@/services/conference/meeting-limits';
import { type MediaConnState, mapState } from './connection-state';
import type { DeviceDoor } from './device-door';
import type { MediaState } from './media-state';
import { didOfIdentity } from './participant-identity';

export interface MediaParticipant {
  did: Did;
  identity: string;
  isLocal: boolean;
  audioEnabled: boolean;
  videoEnabled: boolean;
}

export interface ConnectionQualityEvent {
  meetingId: string;
  did: Did;
  isLocal: boolean;
  /**
   * The quality of one participant's connection: "excellent", "good", "poor", "lost" or "unknown".
   */
  quality: string;
}

/** Meetings have room for 20 people, and while somebody returns, the old connection is listed too. */
const MOST_LISTED = 3 * MEETING_CAPACITY;
const FAILURE = '[livekit] 订阅者抛错:';

type Anyone = SfuParticipant<SfuPublication>;

/** Tells the app what happens in the current room. */
export function createMediaEvents(state: MediaState, door: Pick<DeviceDoor, 'isSending'>) {
  const states = createListeners<[MediaConnState]>(FAILURE);
  const participants = createListeners<[MediaParticipant[]]>(FAILURE);
  const speakers = createListeners<[string[]]>(FAILURE);
  const qualities = createListeners<[ConnectionQualityEvent]>(FAILURE);
  const metadata = createListeners<[string | null]>(FAILURE);

  /** A server may name thousands, and listing all of them after each change would stop the app. */
  function everybody(): Anyone[] {
    if (!state.room) return [];
    const { localParticipant, remoteParticipants } = state.room;
    return [localParticipant, ...remoteParticipants.values()].slice(0, MOST_LISTED);
  }

  const isLocal = (participant: Anyone) => participant === state.room?.localParticipant;

  const participantsSnapshot = (): MediaParticipant[] =>
    everybody().map((participant) => ({
      did: didOfIdentity(participant.identity),
      identity: participant.identity,
      isLocal: isLocal(participant),
      ...devicesOf(participant),
    }));

  /** For this device, screens must show what it really sends, and not what the server says. */
  const devicesOf = (participant: Anyone) =>
    isLocal(participant)
      ? {
          audioEnabled: door.isSending(state.meetingId, 'audio'),
          videoEnabled: door.isSending(state.meetingId, 'video'),
        }
      : {
          audioEnabled: participant.isMicrophoneEnabled,
          videoEnabled: participant.isCameraEnabled,
        };

  const connectionStateSnapshot = (): MediaConnState =>
    state.room ? mapState(state.room.state) : 'idle';

  const qualityOf = (participant: Anyone): ConnectionQualityEvent => ({
    meetingId: state.room?.name ?? '',
    did: didOfIdentity(participant.identity),
    isLocal: isLocal(participant),
    quality: participant.connectionQuality,
  });

  return {
    onConnectionState: states.add,
    onParticipantChange: participants.add,
    /** The listener gets the `identity` of each participant who is speaking. */
    onActiveSpeakers: speakers.add,
    onConnectionQuality: qualities.add,
    onRoomMetadata: metadata.add,

    connectionStateSnapshot,
    /** Lists everybody in the room. This device comes first. */
    participantsSnapshot,
    connectionQualitySnapshot: (): ConnectionQualityEvent[] =>
      connectionStateSnapshot() === 'connected' ? everybody().map(qualityOf) : [],
    roomMetadata: (): string | null => state.room?.metadata ?? null,

    emitState: states.tell,
    emitParticipants: () => participants.tell(participantsSnapshot()),
    emitSpeakers: speakers.tell,
    emitQuality: (participant: Anyone) => qualities.tell(qualityOf(participant)),
    emitMetadata: metadata.tell,
  };
}

export type MediaEvents = ReturnType<typeof createMediaEvents>;
