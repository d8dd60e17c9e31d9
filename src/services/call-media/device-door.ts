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
   * The microphones and cameras that were opened for it. The room lists them too, but the server
   * tells it which is which, so it may not find the one that the user turns off.
   */
  const opened = new Set<SfuLocalTrack>();

  const hasJoined = (meetingId: string) => meetingId !== '' && joined === meetingId;
  const isOn = (meetingId: string, device: Device) => hasJoined(meetingId) && wanted.has(device);

  function insist(isWanted: boolean): void {
    if (!isWanted) throw new CodedError(NOT_WANTED, 'The user has not turned this on');
  }

  const insistOn = (meetingId: string, device: Device) => insist(isOn(meetingId, device));

  const openedOf = (meetingId: string, device: Device) =>
    hasJoined(meetingId) ? [...opened].filter(({ kind }) => kind === device) : [];

  function join(meetingId: string): void {
    if (joined === meetingId) return;
    joined = meetingId;
    wanted.clear();
    for (const track of opened) track.stop();
    opened.clear();
  }

  /** Takes a device that has just started. The user may have changed their mind meanwhile. */
  function keep(track: SfuLocalTrack, isWanted: boolean): SfuLocalTrack {
    if (!isWanted) track.stop();
    insist(isWanted);
    opened.add(track);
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
      if (hasJoined(meetingId)) wanted.delete(device);
      for (const track of openedOf(meetingId, device)) track.mediaStreamTrack.enabled = false;
    },

    async mute(meetingId: string, device: Device): Promise<void> {
      await Promise.all(openedOf(meetingId, device).map((track) => track.mute()));
    },

    leave(meetingId: string): void {
      if (joined === meetingId) join('');
    },

    /** Whether others may hear the microphone, or see the camera. */
    isOn,
    /** Throws if they may not. */
    insistOn,
    /** Whether this device really sends sound or pictures, whatever its room says. */
    isSending: (meetingId: string, device: Device): boolean =>
      openedOf(meetingId, device).some(
        ({ mediaStreamTrack }) =>
          mediaStreamTrack.enabled && mediaStreamTrack.readyState === 'live',
      ),

    /**
     * Starts the microphone, disabled. A call needs it also if the user is muted: the other side
     * waits for its track.
     */
    async openMicrophone(meetingId: string): Promise<SfuLocalTrack> {
      insist(hasJoined(meetingId));
      const track = await createLocalAudioTrack();
      track.mediaStreamTrack.enabled = false;
      return keep(track, hasJoined(meetingId));
    },

    /** Lets others hear a microphone that `openMicrophone` has started, unless the user is muted. */
    enableMicrophone(meetingId: string, { mediaStreamTrack }: SfuLocalTrack): void {
      mediaStreamTrack.enabled = isOn(meetingId, 'audio');
    },

    async openCamera(meetingId: string, options?: CameraOptions): Promise<SfuLocalTrack> {
      insistOn(meetingId, 'video');
      const track = await createLocalVideoTrack(options);
      return keep(track, isOn(meetingId, 'video'));
    },

    /** Turns on a microphone or camera whose track has stayed in the room while it was off. */
    async resume(meetingId: string, device: Device, track: SfuLocalTrack): Promise<void> {
      insistOn(meetingId, device);
      await track.unmute();
      // The user may have turned it off while it started.
      track.mediaStreamTrack.enabled = isOn(meetingId, device);
    },

    /** Restarts a running camera, for example to turn it round. */
    async restartCamera(meetingId: string, track: SfuLocalTrack, options: object): Promise<void> {
      insistOn(meetingId, 'video');
      await track.restartTrack(options);
    },
  };
}

export const deviceDoor = createDeviceDoor(SfuMedia);
