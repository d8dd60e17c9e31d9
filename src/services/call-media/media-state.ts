import type { SfuKeyProvider, SfuLocalTrack, SfuRoom } from '@/platform/calls/sfu-media';
import type { CameraFacing } from './facing-restart';

/** What the parts of the media client share: the one room, and what holds in it. */
export interface MediaState {
  room: SfuRoom | null;
  keyProvider: SfuKeyProvider | null;
  /** While it is set, nobody hears anybody. `isMuted` is what the user wants once it opens. */
  audioGate: { meetingId: string; room: SfuRoom; isMuted: boolean } | null;
  /** Until it is released, nothing that others publish is received. */
  remoteHold: { meetingId: string; room: SfuRoom; isReleased: boolean } | null;
  /** As last applied to the camera. */
  cameraFacing: CameraFacing | null;
  /** Rooms whose call has ended: whatever still comes from them stays silent. */
  silenced: WeakSet<SfuRoom>;
  /** Devices that run and aren't in the room yet. */
  starting: Set<SfuLocalTrack>;
}

export const createMediaState = (): MediaState => ({
  room: null,
  keyProvider: null,
  audioGate: null,
  remoteHold: null,
  cameraFacing: null,
  silenced: new WeakSet(),
  starting: new Set(),
});

/** Whoever has waited asks again, for the call may have ended meanwhile. */
export const isLive = ({ room, silenced }: MediaState, asked: SfuRoom): boolean =>
  room === asked && !silenced.has(asked);

/** How the call diagnostics name a meeting. */
export const meetingTag = (meetingId: string): string => meetingId.slice(0, 8);
