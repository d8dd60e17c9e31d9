import { logFailure } from '@/lib/errors';
import { RoomEvent, type SfuRoom } from '@/platform/calls/sfu-media';
import { logCallStage } from '@/services/call-media/call-step-timing';
import type { MediaEvents } from '@/services/call-media/media-events';
import type { MediaState } from '@/services/call-media/media-state';
import type { CallAudioSession } from './call-audio-session';
import type { WarmAudio } from './warm-audio';

interface StandbyAudioPorts {
  state: MediaState;
  events: Pick<MediaEvents, 'emitParticipants'>;
  audioSession: Pick<CallAudioSession, 'start'>;
  warmAudio: Pick<WarmAudio, 'start'>;
}

/**
 * Prepares the sound of a callee. Their device is in the room since the call began to ring, but the
 * room lets them speak only after the answer.
 */
export function createStandbyAudio(ports: StandbyAudioPorts) {
  const { state, events, audioSession, warmAudio } = ports;
  return {
    /**
     * Starts the audio session and the microphone in the background, once the user has answered and
     * while the call connects. If this fails, later steps of connecting start them.
     */
    warmCallAudio(meetingId: string): void {
      const { room, audioGate } = state;
      if (room?.name !== meetingId || audioGate?.meetingId !== meetingId) return;
      audioSession
        .start(meetingId)
        .then(() => state.room === room && warmAudio.start(room, meetingId))
        .catch(logFailure('[livekit] audio warm-up skipped:'));
    },

    /**
     * Called after the user has answered the call. Waits until the room lets this device send and
     * receive sound. Returns false if that doesn't happen in time.
     */
    async promoteStandby(meetingId: string, timeoutMs: number): Promise<boolean> {
      const { room } = state;
      const refuse = (reason: string): false => {
        const { canPublish = false, canSubscribe = false } =
          room?.localParticipant.permissions ?? {};
        const fields = { reason, canPublish, canSubscribe, timeoutMs };
        logCallStage(meetingId, 'standby_promote_failed', fields, 'warn');
        return false;
      };

      if (room?.name !== meetingId) return refuse('room_mismatch');
      await audioSession.start(meetingId);
      if (!hasRights(room)) {
        warmAudio.start(room, meetingId);
        const outcome = await untilRights(room, timeoutMs);
        if (outcome !== 'granted') return refuse(outcome);
      }
      // Reports again who is in the room. The listener that sets their media keys may have been
      // added only after the user answered the call.
      events.emitParticipants();
      return true;
    },
  };
}

const hasRights = ({ localParticipant: { permissions } }: SfuRoom): boolean =>
  permissions?.canPublish === true && permissions.canSubscribe === true;

function untilRights(
  room: SfuRoom,
  timeoutMs: number,
): Promise<'granted' | 'disconnected' | 'timeout'> {
  return new Promise((resolve) => {
    const timer = setTimeout(() => end('timeout'), timeoutMs);
    const onRights = () => hasRights(room) && end('granted');
    const onDisconnected = () => end('disconnected');
    room.on(RoomEvent.ParticipantPermissionsChanged, onRights);
    room.on(RoomEvent.Disconnected, onDisconnected);
    onRights();

    function end(outcome: 'granted' | 'disconnected' | 'timeout'): void {
      clearTimeout(timer);
      room.off(RoomEvent.ParticipantPermissionsChanged, onRights);
      room.off(RoomEvent.Disconnected, onDisconnected);
      resolve(outcome);
    }
  });
}
