import type * as LiveKit from 'livekit-client';
import type { SfuTrack } from './sfu-media.types';

/**
 * Others' video is sent only while it is drawn. This requests it although nobody sees it, until the
 * returned function is called.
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
