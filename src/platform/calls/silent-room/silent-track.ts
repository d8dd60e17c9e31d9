import type { SfuLocalTrack } from '../sfu-media.types';

/** The microphones and cameras that run, for tests that look whether a call has left one on. */
export const runningDevices = new Set<SfuLocalTrack>();

export interface SilentTrack extends SfuLocalTrack {
  /** At which it would be heard. */
  volume: number;
}

/** Stands for a microphone or a camera, and for what is received of one. */
export function createSilentTrack(kind: 'audio' | 'video', sid?: string): SilentTrack {
  const track: SilentTrack = {
    kind,
    sid,
    mediaStreamTrack: { enabled: true, readyState: 'live' } as MediaStreamTrack,
    stop: () => void Object.assign(track.mediaStreamTrack, { readyState: 'ended' }),
    async restartTrack() {},
    getRTCStatsReport: async () => undefined,
    volume: 1,
    setVolume(volume) {
      track.volume = volume;
    },
  };
  return track;
}

export function startSilentDevice(kind: 'audio' | 'video'): SfuLocalTrack {
  const device: SfuLocalTrack = {
    ...createSilentTrack(kind),
    stop: () => void runningDevices.delete(device),
    restartTrack: async () => void runningDevices.add(device),
  };
  runningDevices.add(device);
  return device;
}
