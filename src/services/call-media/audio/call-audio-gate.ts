import type { Did } from '@/lib/did';
import { CodedError, hasCode, logFailure, messageOf } from '@/lib/errors';
import { type SfuRemotePublication, type SfuRoom, Track } from '@/platform/calls/sfu-media';
import { logCallStage } from '@/services/call-media/call-step-timing';
import { type DeviceDoor, NOT_WANTED } from '@/services/call-media/device-door';
import type { LocalPublishing } from '@/services/call-media/local-publishing';
import type { MediaEvents } from '@/services/call-media/media-events';
import { isLive, type MediaState } from '@/services/call-media/media-state';
import { participantsOfDid } from '@/services/call-media/participant-identity';
import { type AudioProbes, microphoneOf, remoteAudioTracks } from './audio-probes';
import type { WarmAudio } from './warm-audio';

/** The microphone doesn't start because the system blocks it or another program uses it. */
export const NO_MICROPHONE = 'ERR_NO_MICROPHONE';

/** After this many milliseconds, `waitForCallAudio` reports what it is still waiting for. */
export const AUDIO_WAIT_SLOW_MS = 5000;

export type MissingAudio = 'local_mic' | 'peer_audio' | 'peer_not_in_room';

interface CallAudioGatePorts {
  state: MediaState;
  events: Pick<MediaEvents, 'emitParticipants' | 'onParticipantChange'>;
  publishing: Pick<LocalPublishing, 'send' | 'unpublishLocal'>;
  warmAudio: Pick<WarmAudio, 'take'>;
  probes: Pick<AudioProbes, 'start'>;
  door: Pick<DeviceDoor, 'openMicrophone' | 'enableMicrophone' | 'isOn'>;
}

/**
 * Keeps both sides of a 1:1 call silent until both are ready:
 *
 *   gateCallAudio ─ prepareCallAudio ─ waitForCallAudio ─ openCallAudio ─ silenceCallAudio
 *   all silent      microphone sent,   both sides have    both sides      silent for good
 *                   but disabled       sound to play      heard at once
 */
export function createCallAudioGate(ports: CallAudioGatePorts) {
  const { state, events, publishing, warmAudio, probes, door } = ports;

  const startMicrophone = (meetingId: string) =>
    door.openMicrophone(meetingId).catch((error) => {
      throw hasCode(error, NOT_WANTED) ? error : new CodedError(NO_MICROPHONE, messageOf(error));
    });

  function subscribeQuietly(publication: SfuRemotePublication): void {
    try {
      publication.setSubscribed(true);
    } catch (error) {
      logFailure('[livekit] 释放对端订阅失败:')(error);
    }
  }

  return {
    gateCallAudio(meetingId: string): void {
      const { room } = state;
      if (!room) throw new Error('call audio gate requires a room');
      state.audioGate = { meetingId, room };
    },

    /** Publishes the microphone disabled, so that `openCallAudio` only has to enable it. */
    async prepareCallAudio(meetingId: string, signal: AbortSignal): Promise<void> {
      const gate = state.audioGate;
      if (gate?.meetingId !== meetingId) throw new Error('call audio gate mismatch');
      const requireActive = () => {
        if (signal.aborted || state.audioGate !== gate || !isLive(state, gate.room)) {
          throw new Error('call audio preparation canceled');
        }
      };

      requireActive();
      const track = (await warmAudio.take(gate.room)) ?? (await startMicrophone(meetingId));
      try {
        requireActive();
        await publishing.send(gate.room, 'audio', track);
        requireActive();
      } catch (error) {
        track.stop();
        requireActive();
        throw error;
      }
      events.emitParticipants();
    },

    /**
     * Resolves when this device sends its microphone and receives the peer's. Both stay silent
     * until `openCallAudio`. Rejects if the call ends first.
     */
    waitForCallAudio(
      meetingId: string,
      peerDid: Did,
      signal: AbortSignal,
      onSlow?: (missing: MissingAudio) => void,
    ): Promise<void> {
      const { room } = state;
      return new Promise((resolve, reject) => {
        const slow =
          room &&
          onSlow &&
          setTimeout(() => onSlow(whatIsMissing(room, peerDid)), AUDIO_WAIT_SLOW_MS);
        const leave = events.onParticipantChange(check);
        signal.addEventListener('abort', check);
        check();

        function check(): void {
          const isWanted =
            !signal.aborted &&
            room &&
            isLive(state, room) &&
            state.audioGate?.meetingId === meetingId;
          if (isWanted && !(microphoneOf(room)?.track && hearsPeer(room, peerDid))) return;

          clearTimeout(slow ?? undefined);
          leave();
          signal.removeEventListener('abort', check);
          if (isWanted) resolve();
          else reject(new Error('call audio wait canceled'));
        }
      });
    },

    openCallAudio(meetingId: string): void {
      const gate = state.audioGate;
      if (gate?.meetingId !== meetingId || !isLive(state, gate.room)) {
        throw new Error('call audio gate mismatch');
      }
      const { room } = gate;
      state.audioGate = null;
      door.enableMicrophone(meetingId);
      if (!door.isOn(meetingId, 'audio')) {
        // The microphone is silent, but the other person's screen has to show that, too.
        publishing.unpublishLocal('audio').catch(logFailure('[livekit] 静音失败:'));
      }
      for (const track of remoteAudioTracks(room)) track.setVolume?.(1);
      probes.start(room, meetingId);
    },

    /**
     * Not used yet. Called before `connect`, this keeps the others' sound and video away until
     * `releaseRemoteAudio`, for platforms whose own call audio has to start first.
     */
    holdRemoteAudio(meetingId: string): void {
      const { room } = state;
      if (room) state.remoteHold = { meetingId, room, isReleased: false };
    },

    releaseRemoteAudio(meetingId: string): void {
      const hold = state.remoteHold;
      if (hold?.meetingId !== meetingId || hold.isReleased) return;
      hold.isReleased = true;
      if (!isLive(state, hold.room)) return;

      const publications = [...hold.room.remoteParticipants.values()].flatMap(
        ({ trackPublications }) => [...trackPublications.values()],
      );
      publications.forEach(subscribeQuietly);
      logCallStage(meetingId, 'remote_audio_released', { publications: publications.length });
    },

    subscribeQuietly,
  };
}

export type CallAudioGate = ReturnType<typeof createCallAudioGate>;

const hearsPeer = (room: SfuRoom, peerDid: Did): boolean =>
  participantsOfDid(room.remoteParticipants.values(), peerDid).some((participant) => {
    const microphone = participant.getTrackPublication(Track.Source.Microphone);
    return microphone?.isSubscribed && microphone.track?.kind === Track.Kind.Audio;
  });

function whatIsMissing(room: SfuRoom, peerDid: Did): MissingAudio {
  if (!microphoneOf(room)?.track) return 'local_mic';
  const isPeerThere = participantsOfDid(room.remoteParticipants.values(), peerDid).length > 0;
  return isPeerThere ? 'peer_audio' : 'peer_not_in_room';
}
