import { messageOf } from '@/lib/errors';
import { type SfuRoom, type SfuTrack, Track } from '@/platform/calls/sfu-media';
import { hangupTrace } from '@/services/call/call-timing';
import type { AudioProbes } from './audio/audio-probes';
import type { WarmAudio } from './audio/warm-audio';
import type { DeviceDoor } from './device-door';
import type { MediaState } from './media-state';

export interface RoomSilencePorts {
  state: MediaState;
  warmAudio: Pick<WarmAudio, 'drop'>;
  probes: Pick<AudioProbes, 'clear'>;
}

/** Silences a call as soon as it ends, because leaving its room takes longer. */
export function createRoomSilence({ state, warmAudio, probes }: RoomSilencePorts) {
  function silenceTrack(track: SfuTrack, isRemote: boolean): void {
    if (track.kind !== Track.Kind.Audio) return;
    if (isRemote) attempt(() => track.setVolume?.(0));
    attempt(() => {
      track.mediaStreamTrack.enabled = false;
    });
  }

  function silenceRoom(room: SfuRoom): void {
    state.silenced.add(room);
    probes.clear();
    warmAudio.drop(room);
    for (const { track } of room.localParticipant.trackPublications.values()) {
      if (track) silenceTrack(track, false);
    }
    for (const participant of room.remoteParticipants.values()) {
      for (const { track } of participant.trackPublications.values()) {
        if (track) silenceTrack(track, true);
      }
    }
    hangupTrace(room.name, 'media')('local_audio_silence_requested');
  }

  return {
    silenceTrack,
    silenceRoom,

    /**
     * Turns off the microphone and the others' sound in the call's room. Does nothing if this
     * device is already in the room of another meeting.
     */
    silenceCallAudio(meetingId: string): void {
      const { room, audioGate } = state;
      if (room && (room.name === meetingId || audioGate?.meetingId === meetingId)) {
        silenceRoom(room);
      }
    },
  };
}

export type RoomSilence = ReturnType<typeof createRoomSilence>;

/**
 * Turns off this device's microphone and camera, and stops playing the other participants' sound
 * and videos.
 */
export function stopTracks(
  room: SfuRoom,
  { meetingId }: MediaState,
  door: Pick<DeviceDoor, 'stop'>,
): void {
  for (const participant of [room.localParticipant, ...room.remoteParticipants.values()]) {
    for (const { track } of participant.trackPublications.values()) attempt(() => track?.stop());
  }
  // The room doesn't list those that it is just publishing.
  attempt(() => door.stop(meetingId));
}

/** Silences or stops one track. A failure is only logged, so that the other tracks follow. */
function attempt(step: () => void): void {
  try {
    step();
  } catch (error) {
    console.warn('[livekit] 停止媒体轨失败:', messageOf(error));
  }
}
