import type { SfuKeyProvider, SfuRoom } from '@/platform/calls/sfu-media';
import type { CameraFacing } from './facing-restart';

/** The state that the parts of the media client share. */
export interface MediaState {
  room: SfuRoom | null;
  keyProvider: SfuKeyProvider | null;
  /** The call or meeting whose room this device enters or is in. */
  meetingId: string;
  /** While this is set, the two people in a call can't hear each other yet. */
  audioGate: { meetingId: string; room: SfuRoom } | null;
  /** Until this is released, the sound and video of the others aren't received. */
  remoteHold: { meetingId: string; room: SfuRoom; isReleased: boolean } | null;
  /** The side that the camera was last set to. */
  cameraFacing: CameraFacing | null;
  /** Rooms whose call has ended. Tracks that still arrive from them have to stay silent. */
  silenced: WeakSet<SfuRoom>;
}

export const createMediaState = (): MediaState => ({
  room: null,
  keyProvider: null,
  meetingId: '',
  audioGate: null,
  remoteHold: null,
  cameraFacing: null,
  silenced: new WeakSet(),
});

/** Whether the room is still in use. Ask again after each wait, because the call may have ended. */
export const isLive = ({ room, silenced }: MediaState, asked: SfuRoom): boolean =>
  room === asked && !silenced.has(asked);
