import type * as LiveKit from 'livekit-client';
import type { SfuTrack } from './sfu-media.types';

/**
 * Makes the server send a participant's video although no view shows it, until the returned
 * function is called. Without this, only visible videos are sent.
 */
export function requestPicture(track: SfuTrack): () => void {
  const video = track as SfuTrack & Partial<LiveKit.RemoteVideoTrack>;
  if (!video.isAdaptiveStream) return () => {};
  const viewer: LiveKit.ElementInfo = {
    element: {},
    width: () => 1,
    height: () => 1,
    visible: true,
    visibilityChangedAt: undefined,
    pictureInPicture: false,
    observe() {},
    stopObserving() {},
  };
  video.observeElementInfo?.(viewer);
  return () => video.stopObservingElementInfo?.(viewer);
}
