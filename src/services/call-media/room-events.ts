import { callTag, pushLog } from '@/diagnostics/push-diag-log';
import { hasCode, logFailure } from '@/lib/errors';
import {
  DisconnectReason,
  NOT_ENCRYPTED,
  RoomEvent,
  type SfuPublication,
  type SfuRoom,
  Track,
} from '@/platform/calls/sfu-media';
import { hangupTrace } from '@/services/call/call-timing';
import type { CallAudioGate } from './audio/call-audio-gate';
import { logCallStage } from './call-step-timing';
import { mapState } from './connection-state';
import type { DeviceDoor } from './device-door';
import type { LocalPublishing } from './local-publishing';
import type { MediaEvents } from './media-events';
import type { MediaState } from './media-state';
import type { RoomSilence } from './room-silence';

interface RoomEventPorts {
  state: MediaState;
  events: MediaEvents;
  silence: Pick<RoomSilence, 'silenceTrack'>;
  gate: Pick<CallAudioGate, 'subscribeQuietly'>;
  door: Pick<DeviceDoor, 'isOn' | 'mute'>;
  publishing: Pick<LocalPublishing, 'bringBackDevices'>;
  /** Shows a short notice. The text is Chinese, and translated where it is shown. */
  notify(text: string): void;
}

/**
 * Tells the app what happens in a room, as long as it is the current one, and silences tracks that
 * nobody may hear now. Call this once for each room.
 */
export function bindRoomEvents(room: SfuRoom, ports: RoomEventPorts): void {
  const { state, events, silence, gate, door, publishing, notify } = ports;
  const isCurrent = () => state.room === room;
  const isSilenced = () => state.silenced.has(room);
  const emitParticipants = () => events.emitParticipants();

  /** If the call has ended, silences the track and returns true. */
  function silenceLate({ track }: SfuPublication, isRemote: boolean): boolean {
    if (!isSilenced() || !track) return false;
    silence.silenceTrack(track, isRemote);
    return true;
  }

  /** The package for calls may turn on a device by itself, for example because a server says so. */
  function turnOffUnwanted({ kind }: SfuPublication): void {
    const device = kind === Track.Kind.Audio ? 'audio' : 'video';
    if (door.isOn(state.meetingId, device)) return;
    const muted = door.mute(state.meetingId, device);
    muted.catch(logFailure('[livekit] unwanted device not turned off:'));
  }

  room.on(RoomEvent.Disconnected, (reason) => {
    if (!isCurrent()) return;
    pushLog('voip', 'warn', '[conference-diag] sfu-disconnected', {
      ctx: {
        meeting: callTag(room.name),
        reason: reason === undefined ? 'unspecified' : (DisconnectReason[reason] ?? String(reason)),
        code: reason ?? -1,
      },
    });
  });

  room.on(RoomEvent.ConnectionStateChanged, (rawState) => {
    if (!isCurrent()) return;
    const mapped = mapState(rawState);
    pushLog('voip', 'info', '[conference-diag] sfu-state', {
      ctx: {
        meeting: callTag(room.name),
        state: mapped,
        rawState,
        remoteParticipants: room.remoteParticipants.size,
      },
    });
    events.emitState(mapped);
    if (mapped === 'connected') {
      publishing.bringBackDevices(room);
      for (const participant of room.remoteParticipants.values()) events.emitQuality(participant);
    }
  });

  room.on(RoomEvent.ConnectionQualityChanged, (_quality, participant) => {
    if (isCurrent()) events.emitQuality(participant);
  });

  room.on(RoomEvent.EncryptionError, (error) => {
    console.warn('[livekit] frames dropped, encryption failed:', error.message);
    if (isCurrent() && hasCode(error, NOT_ENCRYPTED)) notify('无法加密，对方听不到也看不到你');
  });
  room.on(RoomEvent.ParticipantEncryptionStatusChanged, (isEncrypted, participant) => {
    console.log('[livekit] 加密状态', participant?.identity, isEncrypted);
  });

  // At this point the server has accepted this device and has sent the list of participants.
  room.on(RoomEvent.SignalConnected, emitParticipants);
  room.on(RoomEvent.ParticipantConnected, (participant) => {
    console.log('[livekit] 参会者加入', participant.identity);
    emitParticipants();
    if (isCurrent()) events.emitQuality(participant);
  });
  room.on(RoomEvent.ParticipantDisconnected, (participant) => {
    console.log('[livekit] 参会者离开', participant.identity);
    emitParticipants();
  });

  room.on(RoomEvent.TrackSubscribed, (track, publication, participant) => {
    if (isSilenced()) {
      silence.silenceTrack(track, true);
      hangupTrace(room.name, 'media')('late_remote_track_silenced');
      return;
    }
    if (!publication.isEncrypted) {
      // Only the server can have created an unencrypted track, in another participant's name.
      // `track.stop` would only mute it, and the server could unmute it and go on sending.
      console.warn('[livekit] 拒收未加密的媒体', track.kind, participant.identity);
      track.mediaStreamTrack.stop();
      publication.setSubscribed(false);
      return;
    }
    if (track.kind === Track.Kind.Audio) {
      if (state.audioGate?.room === room) track.setVolume?.(0);
      logCallStage(room.name, 'remote_audio_subscribed', { callId: room.name });
    }
    console.log('[livekit] 已订阅', track.kind, participant.identity);
    emitParticipants();
  });
  room.on(RoomEvent.TrackUnsubscribed, (track, _publication, participant) => {
    console.log('[livekit] 已退订', track.kind, participant.identity);
    emitParticipants();
  });

  room.on(RoomEvent.TrackPublished, (publication) => {
    if (state.remoteHold?.room === room && state.remoteHold.isReleased) {
      gate.subscribeQuietly(publication);
    }
    emitParticipants();
  });
  room.on(RoomEvent.TrackUnmuted, (publication, participant) => {
    const isOwn = participant === room.localParticipant;
    if (silenceLate(publication, !isOwn)) return;
    if (isOwn) turnOffUnwanted(publication);
    emitParticipants();
  });
  room.on(RoomEvent.LocalTrackPublished, (publication) => {
    if (silenceLate(publication, false)) {
      hangupTrace(room.name, 'media')('late_local_track_silenced');
      return;
    }
    emitParticipants();
  });
  room.on(RoomEvent.TrackUnpublished, emitParticipants);
  room.on(RoomEvent.TrackMuted, emitParticipants);
  room.on(RoomEvent.LocalTrackUnpublished, emitParticipants);

  room.on(RoomEvent.ActiveSpeakersChanged, (speakers) => {
    if (isCurrent()) events.emitSpeakers(speakers.map(({ identity }) => identity));
  });
  room.on(RoomEvent.RoomMetadataChanged, (metadata) => {
    if (isCurrent()) events.emitMetadata(metadata ?? null);
  });
}
