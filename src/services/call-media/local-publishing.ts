import { serverTimeNow } from '@/core/server-clock';
import { logFailure } from '@/lib/errors';
import { createKeyedQueue } from '@/lib/keyed-queue';
import { oncePer } from '@/lib/once-per';
import { type SfuLocalTrack, type SfuRoom, Track } from '@/platform/calls/sfu-media';
import { logCallStage, measureCallStep } from './call-step-timing';
import type { Device, DeviceDoor } from './device-door';
import { type CameraFacing, needsFacingRestart } from './facing-restart';
import type { MediaEvents } from './media-events';
import { isLive, type MediaState } from './media-state';
import { stopTracks } from './room-silence';

interface LocalPublishingPorts {
  state: MediaState;
  events: Pick<MediaEvents, 'emitParticipants'>;
  door: DeviceDoor;
}

export interface MediaStats {
  /** How much was sent so far, in kilobits. Counts only one track, not sound and video together. */
  txKbits?: number;
  rttMs?: number;
  packetLoss?: number;
}

const SOURCES = { audio: Track.Source.Microphone, video: Track.Source.Camera } as const;
const SIDES = { front: 'user', back: 'environment' } as const;
/**
 * The camera's resolution after a switch between front and back. If it isn't given, browsers lower
 * it.
 */
const RESOLUTION = { width: 1280, height: 720, frameRate: 30 };

export function createLocalPublishing({ state, events, door }: LocalPublishingPorts) {
  /**
   * The microphone is turned on and off by one task at a time, and so is the camera. Otherwise one
   * that is turned off while it starts could stay on.
   */
  const turnsIn = oncePer((_room: SfuRoom) => createKeyedQueue());

  /**
   * Sends the sound or picture of a microphone or camera that has just started. If the call has
   * ended meanwhile, the microphone or camera is stopped. Otherwise it would stay on for as long as
   * the media library waits for a room.
   */
  async function send(room: SfuRoom, device: Device, track: SfuLocalTrack): Promise<void> {
    try {
      requireLive(room, device);
      await room.localParticipant.publishTrack(track, { source: SOURCES[device] });
      requireLive(room, device);
    } catch (error) {
      track.stop();
      throw error;
    }
  }

  function requireLive(room: SfuRoom, device: Device): void {
    if (!isLive(state, room)) {
      throw new Error(`[livekit] ${device} publication completed after hangup`);
    }
  }

  /**
   * Publishes a device that the room has lost. After a lost connection, the room does that by
   * itself, which takes a moment. But if the connection is lost again in that moment, it forgets
   * the device.
   */
  async function bringBack(room: SfuRoom, device: Device): Promise<void> {
    const { localParticipant } = room;
    const track = door.deviceOf(state.meetingId, device);
    const wasThere = track?.sid !== undefined;
    const isThere = [...localParticipant.trackPublications.values()].some(
      (publication) => publication.track === track,
    );
    if (!wasThere || isThere || !isLive(state, room)) return;
    // Waits for the room's own attempt, and does nothing if that succeeds.
    await localParticipant.publishTrack(track, { source: SOURCES[device] });
  }

  /** Turns on a device that was only muted. After the call's end, stops it. */
  async function resume(room: SfuRoom, device: Device, track: SfuLocalTrack): Promise<void> {
    await bringBack(room, device);
    await door.resume(state.meetingId, device);
    if (!isLive(state, room)) track.stop();
  }

  async function publishCamera(room: SfuRoom, facing: CameraFacing | undefined): Promise<void> {
    const { meetingId } = state;
    const camera = door.deviceOf(meetingId, 'video');
    const options = facing && { facingMode: SIDES[facing] };
    if (camera) await resume(room, 'video', camera);
    else await send(room, 'video', await door.openCamera(meetingId, options));

    if (facing && needsFacingRestart(camera !== undefined, facing, state.cameraFacing)) {
      await turnCamera(room, facing);
    }
    if (facing) state.cameraFacing = facing;
    console.log('[livekit] 摄像头已发布', facing ?? '');
  }

  async function publishMicrophone(room: SfuRoom): Promise<void> {
    const startedAt = serverTimeNow();
    const { meetingId, audioGate } = state;
    const microphone = door.deviceOf(meetingId, 'audio');
    if (audioGate?.room === room) {
      // `openCallAudio` turns it on once both people are ready.
      if (!microphone) throw new Error('call microphone not prepared');
    } else {
      await measureCallStep(room.name, 'microphone_publish', async () => {
        if (microphone) return resume(room, 'audio', microphone);
        const started = await door.openMicrophone(meetingId);
        door.enableMicrophone(meetingId);
        return send(room, 'audio', started);
      });
    }
    logCallStage(room.name, 'local_audio_published', { ms: serverTimeNow() - startedAt });
  }

  async function turnCamera(room: SfuRoom, facing: CameraFacing): Promise<void> {
    const { meetingId } = state;
    const camera = door.deviceOf(meetingId, 'video');
    // A restart would turn on a camera that is off.
    if (!isLive(state, room) || !camera || !door.isOn(meetingId, 'video')) {
      console.warn('[livekit] camera not turned round, as it is off');
      return;
    }
    await door.restartCamera(meetingId, { facingMode: SIDES[facing], resolution: RESOLUTION });
    if (!isLive(state, room)) {
      camera.stop();
      return;
    }
    state.cameraFacing = facing;
    console.log('[livekit] 摄像头已切换', facing);
  }

  async function unpublishLocal(kind: 'audio' | 'video'): Promise<void> {
    const { room, meetingId } = state;
    door.turnOff(meetingId, kind);
    if (!room) return;
    if (state.silenced.has(room)) return stopTracks(room, state, door);

    await turnsIn(room)(kind, async () => {
      // Before the call's sound begins, `openCallAudio` mutes the microphone.
      if (kind === 'audio' && state.audioGate?.room === room) return;
      // Only a device that is in the room can tell the others that it is off.
      await bringBack(room, kind).catch(logFailure('[livekit] turned off outside the room:'));
      await door.mute(meetingId, kind);
    });
    events.emitParticipants();
  }

  return {
    send,

    /** Makes sure that the others get microphone and camera again after a lost connection. */
    bringBackDevices(room: SfuRoom): void {
      for (const device of ['audio', 'video'] as const) {
        const isBack = turnsIn(room)(device, () => bringBack(room, device));
        isBack.catch(logFailure('[livekit] device not back after a lost connection:', { device }));
      }
    },

    async switchCamera(facing: CameraFacing): Promise<void> {
      const { room } = state;
      if (room) await turnsIn(room)('video', () => turnCamera(room, facing));
    },

    async publishLocal(kind: 'audio' | 'video', facing?: CameraFacing): Promise<void> {
      const { room } = state;
      if (!room) throw new Error('[livekit] publishLocal: 未连接');
      if (state.silenced.has(room)) throw new Error('[livekit] publishLocal: room ending');
      door.insistOn(state.meetingId, kind);

      try {
        await turnsIn(room)(kind, () => {
          requireLive(room, kind);
          return kind === 'audio' ? publishMicrophone(room) : publishCamera(room, facing);
        });
      } catch (error) {
        // The user's own screen shows it as off now, so the others mustn't see a black picture.
        if (isLive(state, room)) await unpublishLocal(kind);
        throw error;
      }
      events.emitParticipants();
    },

    unpublishLocal,

    /** Statistics of what this device sends. Empty if there are none. */
    async getStats(): Promise<MediaStats> {
      const stats: MediaStats = {};
      try {
        for (const { track } of state.room?.localParticipant.trackPublications.values() ?? []) {
          const report = await track?.getRTCStatsReport();
          for (const entry of report?.values() ?? []) addStats(stats, entry);
        }
        return stats;
      } catch (error) {
        logFailure('[livekit] 取统计失败:')(error);
        return {};
      }
    },
  };
}

export type LocalPublishing = ReturnType<typeof createLocalPublishing>;

function addStats(stats: MediaStats, entry: Record<string, unknown>): void {
  const { type, bytesSent, roundTripTime, fractionLost } = entry;
  if (type === 'outbound-rtp' && typeof bytesSent === 'number') {
    stats.txKbits = Math.round((bytesSent * 8) / 1000);
  }
  if (type === 'remote-inbound-rtp') {
    if (typeof roundTripTime === 'number') stats.rttMs = Math.round(roundTripTime * 1000);
    if (typeof fractionLost === 'number') stats.packetLoss = fractionLost;
  }
}
