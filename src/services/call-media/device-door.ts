import { CodedError } from '@/lib/errors';
import type { CameraOptions, SfuLocalTrack } from '@/platform/calls/sfu-media';
import * as SfuMedia from '@/platform/calls/sfu-media';

/** The code of the error for whoever turns on a device that the user hasn't turned on. */
export const NOT_WANTED = 'ERR_NOT_WANTED';

export type Device = 'audio' | 'video';

type DoorPorts = Pick<typeof SfuMedia, 'createLocalAudioTrack' | 'createLocalVideoTrack'>;

export type DeviceDoor = ReturnType<typeof createDeviceDoor>;

/**
 * The one door to the microphone and camera of calls and meetings. Only the user opens it, all
 * others can only close it:
 *
 *   a button, an answered notification,                 server, message, weak network,
 *   the system's call screen                            end of the call
 *        └─ userJoins, userTurnsOn ──► the user's wish ◄── turnOff, leave ─┘
 *                                             │ asked each time
 *   calls, meetings, reconnections ── open…, resume… ──► the device, or NOT_WANTED
 *
 * `lint/device-door.grit` says who may call what. So whoever turns a device on without the user's
 * wish gets an error, whatever a server has said.
 */
export function createDeviceDoor({ createLocalAudioTrack, createLocalVideoTrack }: DoorPorts) {
  /** The call or meeting that the user has begun, answered or joined, and what others may get. */
  let joined = '';
  const wanted = new Set<Device>();
  /**
   * Its microphone and camera. The room lists them too, but the server tells it which is which, and
   * after a lost connection it lists none for a while.
   */
  const devices = new Map<Device, SfuLocalTrack>();
  /** Whether the microphone still waits for `enableMicrophone`, for example until somebody answers. */
  let isQuiet = false;

  const hasJoined = (meetingId: string) => meetingId !== '' && joined === meetingId;
  const isOn = (meetingId: string, device: Device) => hasJoined(meetingId) && wanted.has(device);

  function insist(isWanted: boolean): void {
    if (!isWanted) throw new CodedError(NOT_WANTED, 'The user has not turned this on');
  }

  const insistOn = (meetingId: string, device: Device) => insist(isOn(meetingId, device));

  /** Undefined if it hasn't started, or was stopped because the server took it out of the room. */
  function deviceOf(meetingId: string, device: Device): SfuLocalTrack | undefined {
    const track = hasJoined(meetingId) ? devices.get(device) : undefined;
    return track?.isStopped ? undefined : track;
  }

  function join(meetingId: string): void {
    if (joined === meetingId) return;
    joined = meetingId;
    wanted.clear();
    stopDevices();
  }

  function stopDevices(): void {
    for (const track of devices.values()) track.stop();
    devices.clear();
  }

  /** Sends what the device records if the user wants that, and otherwise silence or nothing. */
  function obeyUser(device: Device): void {
    const track = devices.get(device);
    if (!track) return;
    const mustWait = device === 'audio' && isQuiet;
    track.mediaStreamTrack.enabled = wanted.has(device) && !mustWait;
  }

  /** Takes a device that has just started. The user may have changed their mind meanwhile. */
  function keep(device: Device, track: SfuLocalTrack, isWanted: boolean): SfuLocalTrack {
    if (!isWanted) track.stop();
    insist(isWanted);
    devices.get(device)?.stop();
    devices.set(device, track);
    // The package for calls restarts devices by itself, for example after a lost connection. Each
    // time, that turns them on, even if the call has just ended.
    track.on('restarted', () => {
      if (devices.get(device) !== track) return track.stop();
      obeyUser(device);
      // The user has turned the camera off while it restarted, and it would go on filming for nobody.
      const isOff = track.isMuted && !wanted.has(device);
      if (isOff && device === 'video') track.mediaStreamTrack.stop();
    });
    obeyUser(device);
    return track;
  }

  return {
    /** The user begins or answers a call. A video call begins with microphone and camera. */
    userJoins(meetingId: string, mediaType: Device): void {
      join(meetingId);
      wanted.add('audio').add(mediaType);
    },

    userTurnsOn(meetingId: string, device: Device): void {
      join(meetingId);
      wanted.add(device);
    },

    /** Nobody hears or sees the user from now on. `mute` also tells the others. */
    turnOff(meetingId: string, device: Device): void {
      if (!hasJoined(meetingId)) return;
      wanted.delete(device);
      obeyUser(device);
    },

    async mute(meetingId: string, device: Device): Promise<void> {
      await deviceOf(meetingId, device)?.mute();
    },

    /** Stops both devices, because their room is left. The user may still return to it. */
    stop(meetingId: string): void {
      if (hasJoined(meetingId)) stopDevices();
    },

    leave(meetingId: string): void {
      if (joined === meetingId) join('');
    },

    /** Whether others may hear the microphone, or see the camera. */
    isOn,
    /** Throws if they may not. */
    insistOn,
    deviceOf,
    /** Whether this device really sends sound or pictures, whatever its room says. */
    isSending: (meetingId: string, device: Device): boolean =>
      deviceOf(meetingId, device)?.mediaStreamTrack.enabled === true,

    /**
     * Starts the microphone, but silent until `enableMicrophone`. A call needs it also if the user
     * is muted: the other side waits for its track.
     */
    async openMicrophone(meetingId: string): Promise<SfuLocalTrack> {
      insist(hasJoined(meetingId));
      const track = await createLocalAudioTrack();
      isQuiet = true;
      return keep('audio', track, hasJoined(meetingId));
    },

    /** Lets others hear the microphone, unless the user is muted. */
    enableMicrophone(meetingId: string): void {
      if (!hasJoined(meetingId)) return;
      isQuiet = false;
      obeyUser('audio');
    },

    async openCamera(meetingId: string, options?: CameraOptions): Promise<SfuLocalTrack> {
      insistOn(meetingId, 'video');
      const track = await createLocalVideoTrack(options);
      return keep('video', track, isOn(meetingId, 'video'));
    },

    /** Turns on a microphone or camera that was only muted. */
    async resume(meetingId: string, device: Device): Promise<void> {
      insistOn(meetingId, device);
      await deviceOf(meetingId, device)?.unmute();
      // The user may have turned it off while it started.
      obeyUser(device);
    },

    /** Restarts a running camera, for example to turn it round. */
    async restartCamera(meetingId: string, options: object): Promise<void> {
      insistOn(meetingId, 'video');
      await deviceOf(meetingId, 'video')?.restartTrack(options);
    },
  };
}

export const deviceDoor = createDeviceDoor(SfuMedia);
