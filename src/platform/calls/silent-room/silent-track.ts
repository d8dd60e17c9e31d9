import type { SfuLocalTrack } from '../sfu-media.types';

/** The running microphones and cameras. Tests read this to find one that a call has left on. */
export const runningDevices = new Set<SfuLocalTrack>();

/** Runs before a microphone starts. Tests replace it to let microphones start late or fail. */
export const microphone = { start: async (): Promise<void> => {} };

export interface SilentTrack extends SfuLocalTrack {
  /** The volume that the app has set. The track itself makes no sound. */
  volume: number;
}

/** Stands in for a microphone or camera, or for a track received from somebody else. */
export function createSilentTrack(kind: 'audio' | 'video', sid?: string): SilentTrack {
  const mediaStreamTrack = {
    enabled: true,
    readyState: 'live',
    stop: () => void Object.assign(mediaStreamTrack, { readyState: 'ended' }),
  } as MediaStreamTrack;
  const track: SilentTrack = {
    kind,
    sid,
    mediaStreamTrack,
    // As in rooms with real sound, this only mutes what is received.
    stop: () => void Object.assign(mediaStreamTrack, { enabled: false }),
    isStopped: false,
    isMuted: false,
    on() {},
    async restartTrack() {},
    // The room replaces both when it publishes a track.
    async mute() {},
    async unmute() {},
    getRTCStatsReport: async () => undefined,
    volume: 1,
    setVolume(volume) {
      track.volume = volume;
    },
  };
  return track;
}

/** Ends the recording, but the device can restart. A camera does this while it is muted. */
export function pauseSilentDevice(device: SfuLocalTrack): void {
  runningDevices.delete(device);
  device.mediaStreamTrack.stop();
}

export function startSilentDevice(kind: 'audio' | 'video'): SfuLocalTrack {
  const onRestarted: (() => void)[] = [];
  let isStopped = false;
  const device: SfuLocalTrack = {
    ...createSilentTrack(kind),
    get isStopped() {
      return isStopped;
    },
    on: (_event, listener) => onRestarted.push(listener),
    stop() {
      isStopped = true;
      pauseSilentDevice(device);
    },
    async restartTrack() {
      isStopped = false;
      runningDevices.add(device);
      Object.assign(device.mediaStreamTrack, { readyState: 'live', enabled: true });
      for (const listener of onRestarted) listener();
    },
  };
  runningDevices.add(device);
  return device;
}
