import { liveKitGlobalsError, liveKitGlobalsReady } from '@/boot/media-globals';
import { callTag, pushLog } from '@/diagnostics/push-diag-log';
import { logFailure, messageOf } from '@/lib/errors';
import {
  applyAudioOutput,
  noteUsualOutput,
  requestConferenceAudioOutput,
} from '@/platform/calls/audio-output';
import * as SfuMedia from '@/platform/calls/sfu-media';
import { type SfuKeyProvider, type SfuRoom, Track, VideoQuality } from '@/platform/calls/sfu-media';
import { hangupTrace } from '@/services/call/call-timing';
import { showCallNotice } from '@/services/call/device-store/call-notice';
import { createAudioProbes } from './audio/audio-probes';
import { createCallAudioGate } from './audio/call-audio-gate';
import { createCallAudioSession } from './audio/call-audio-session';
import { createStandbyAudio } from './audio/standby-audio';
import { createWarmAudio } from './audio/warm-audio';
import { measureCallStep } from './call-step-timing';
import { isCutOff } from './connection-state';
import { type DeviceDoor, deviceDoor } from './device-door';
import { createLocalPublishing } from './local-publishing';
import { createMediaEvents } from './media-events';
import { createMediaState } from './media-state';
import { bindRoomEvents } from './room-events';
import { createRoomSilence, stopTracks } from './room-silence';
import { observeLiveKitConnect } from './transport-diagnostics';

const QUALITIES = {
  low: VideoQuality.LOW,
  medium: VideoQuality.MEDIUM,
  high: VideoQuality.HIGH,
} as const;

export interface LiveKitClientPorts {
  /** The error because of which this build can't make calls, or null. */
  missing: unknown;
  media: typeof SfuMedia;
  door: DeviceDoor;
  /** Shows a short notice. The text is Chinese, and translated where it is shown. */
  notify(text: string): void;
}

/**
 * Owns all media of this device. There is one room at most, and every frame in it is encrypted.
 *
 *   prepare ────────────── connect ─────── publishLocal … ─────── disconnect
 *   a room, its events,    encryption,     devices; a 1:1 call    silence, devices off,
 *   and the provider that  then the        stays silent until     room left, keys and
 *   takes its keys         server          both are ready         audio session ended
 */
export function createLiveKitClient({ missing, media, door, notify }: LiveKitClientPorts) {
  const { loadAudioSession } = media;

  const state = createMediaState();
  const events = createMediaEvents(state, door);
  const probes = createAudioProbes(state);
  const warmAudio = createWarmAudio({ state, door });
  const audioSession = createCallAudioSession(loadAudioSession);
  const silence = createRoomSilence({ state, warmAudio, probes });
  const publishing = createLocalPublishing({ state, events, door });
  const gate = createCallAudioGate({ state, events, publishing, warmAudio, probes, door });
  const standby = createStandbyAudio({ state, events, audioSession, warmAudio });

  /** Cancels the preparation of the newest room. */
  let preparation = new AbortController();

  const isAvailable = (): boolean => missing === null && media.hasPeerConnection();

  function requireMedia(): void {
    if (!isAvailable()) {
      throw new Error(`[livekit] 缺少 WebRTC 全局对象,音视频不可用:${messageOf(missing)}`);
    }
  }

  async function disconnect(): Promise<void> {
    preparation.abort();
    const { room, keyProvider } = state;
    const mark = hangupTrace(room?.name ?? '', 'media');
    mark('start');
    if (room) {
      const stack = new Error('disconnect').stack?.slice(0, 1800) ?? 'unavailable';
      pushLog('voip', 'warn', '[conference-diag] local-media-disconnect', {
        ctx: { meeting: callTag(room.name), stack },
      });
      silence.silenceRoom(room);
    }

    // Without this room in the state, its remaining events are ignored.
    state.room = null;
    state.audioGate = null;
    state.keyProvider = null;
    state.cameraFacing = null;

    if (room) {
      stopTracks(room, state, door);
      mark('tracks_stopped');
      mark('room_disconnect_start');
      await room.disconnect().then(
        () => mark('room_disconnect_done'),
        (error) => {
          logFailure('[livekit] 断开房间失败:')(error);
          mark('room_disconnect_failed');
        },
      );
      room.removeAllListeners();
    }
    keyProvider?.dispose();
    mark('key_provider_disposed');

    try {
      if (!audioSession.isOn()) return;
      mark('audio_session_stop_start');
      await audioSession.stop();
      mark('audio_session_stop_done');
    } finally {
      // The next meeting may already have a room, which must not be reported as idle.
      if (!state.room) events.emitState('idle');
      events.emitParticipants();
      mark('done');
    }
  }

  async function join(room: SfuRoom, wsUrl: string, token: string, meetingId: string) {
    const finish = observeLiveKitConnect(room, meetingId);
    const isHeld = state.remoteHold?.room === room && !state.remoteHold.isReleased;
    const options = isHeld ? { autoSubscribe: false } : undefined;
    try {
      await measureCallStep(meetingId, 'livekit_connect', () =>
        room.connect(wsUrl, token, options),
      );
      finish('done');
    } catch (error) {
      finish('failed');
      throw error;
    }
  }

  return {
    isAvailable,

    /** The current room, for showing its videos and reading its state. */
    get raw(): SfuRoom | null {
      return state.room;
    },
    /** Holds the keys that encrypt the current room's sound and pictures. */
    get rawKeyProvider(): SfuKeyProvider | null {
      return state.keyProvider;
    },

    /** Loads the code that `prepare` needs. Call this early if a call is likely. */
    load: media.loadSfuMedia,

    /**
     * Creates a room and returns the provider that accepts its media keys. Leave a former room
     * first. `ticketName` is this device's name in the ticket for the room.
     */
    async prepare(ticketName: string): Promise<SfuKeyProvider> {
      requireMedia();
      preparation.abort();
      preparation = new AbortController();
      const { signal } = preparation;
      const givenUp = new Promise<void>((resolve) => {
        signal.addEventListener('abort', () => resolve());
      });
      // In browsers, loading may never finish, but the call must still be able to end.
      await Promise.race([media.loadSfuMedia(), givenUp]);
      if (signal.aborted) throw new Error('[livekit] 准备期间通话已结束');

      const keyProvider = media.createKeyProvider();
      const room = media.createSfuRoom(keyProvider, ticketName);
      Object.assign(state, { keyProvider, room, audioGate: null, remoteHold: null });
      probes.clear();
      bindRoomEvents(room, { state, events, silence, gate, door, publishing, notify });
      return keyProvider;
    },

    /**
     * Enters the room. With `standby`, the call is still ringing, so the audio session starts
     * later. `isLoud` starts it on the loudspeaker.
     */
    async connect(
      wsUrl: string,
      token: string,
      meetingId: string,
      { standby = false, isLoud = false } = {},
    ): Promise<void> {
      requireMedia();
      const { room } = state;
      if (!room) {
        throw new Error(
          '[livekit] 必须先调 prepare() 创建带 e2ee 配置的 Room —— 否则媒体不会被加密',
        );
      }
      state.meetingId = meetingId;
      if (!standby) await audioSession.start(meetingId, isLoud);
      try {
        await measureCallStep(meetingId, 'e2ee_enable', () => room.setE2EEEnabled(true));
        // A room that was left meanwhile must not be joined, because nothing would leave it again.
        if (state.room !== room) throw new Error('canceled');
        await join(room, wsUrl, token, meetingId);
      } catch (error) {
        if (state.room === room) {
          events.emitState('failed');
          await disconnect();
        }
        throw new Error(`[livekit] connect 失败 meetingId=${meetingId}: ${messageOf(error)}`);
      }
      if (isLoud) await noteUsualOutput(await loadAudioSession());
      events.emitParticipants();
    },

    disconnect,

    silenceCallAudio: silence.silenceCallAudio,

    publishLocal: publishing.publishLocal,
    unpublishLocal: publishing.unpublishLocal,
    switchCamera: publishing.switchCamera,
    getStats: publishing.getStats,

    gateCallAudio: gate.gateCallAudio,
    prepareCallAudio: gate.prepareCallAudio,
    waitForCallAudio: gate.waitForCallAudio,
    openCallAudio: gate.openCallAudio,
    holdRemoteAudio: gate.holdRemoteAudio,
    releaseRemoteAudio: gate.releaseRemoteAudio,
    warmCallAudio: standby.warmCallAudio,
    promoteStandby: standby.promoteStandby,

    async setSpeakerphone(on: boolean, byUser?: boolean): Promise<void> {
      const output = on ? 'speaker' : 'earpiece';
      await applyAudioOutput(await loadAudioSession(), output, byUser);
      console.log('[livekit] 音频出口', output);
    },

    hasHeadset: async (): Promise<boolean> => (await loadAudioSession()).hasHeadset(),

    /**
     * Chooses whether this device receives a participant's video, and in which quality. `identity`
     * is the participant's DID, or names one of their devices.
     */
    setVideoSubscription(
      identity: string,
      subscribed: boolean,
      quality: keyof typeof QUALITIES = 'high',
    ): void {
      const participant = state.room?.remoteParticipants.get(identity);
      const publication = participant?.getTrackPublication(Track.Source.Camera);
      try {
        publication?.setSubscribed(subscribed);
        if (subscribed) publication?.setVideoQuality(QUALITIES[quality]);
      } catch (error) {
        logFailure('[livekit] 设置视频订阅失败:', { identity, subscribed })(error);
      }
    },

    /** Chooses whether this device receives a participant's sound. */
    setAudioSubscription(identity: string, subscribed: boolean): void {
      const { trackPublications } = state.room?.remoteParticipants.get(identity) ?? {};
      for (const publication of trackPublications?.values() ?? []) {
        // The server may go on sending the sound, or not say that this is a microphone.
        publication.track?.setVolume?.(subscribed ? 1 : 0);
        if (publication.kind === Track.Kind.Audio) publication.setSubscribed(subscribed);
      }
    },

    onConnectionState: events.onConnectionState,
    onParticipantChange: events.onParticipantChange,
    onActiveSpeakers: events.onActiveSpeakers,
    onConnectionQuality: events.onConnectionQuality,
    onRoomMetadata: events.onRoomMetadata,
    connectionStateSnapshot: events.connectionStateSnapshot,
    isCutOff: (): boolean => state.room !== null && isCutOff(state.room),
    participantsSnapshot: events.participantsSnapshot,
    connectionQualitySnapshot: events.connectionQualitySnapshot,
    roomMetadata: events.roomMetadata,
  };
}

export type LiveKitClient = ReturnType<typeof createLiveKitClient>;

export const liveKitClient = createLiveKitClient({
  missing: liveKitGlobalsReady ? null : liveKitGlobalsError,
  media: SfuMedia,
  door: deviceDoor,
  notify: showCallNotice,
});

/**
 * Switches a meeting's sound between loudspeaker and earpiece. Does nothing if `isActive` says that
 * the meeting has ended.
 */
export const requestConferenceSpeaker = async (
  speakerOn: boolean,
  isActive: () => boolean,
): Promise<void> =>
  requestConferenceAudioOutput(await SfuMedia.loadAudioSession(), speakerOn, isActive);
