import { useEffect, useState, useSyncExternalStore } from 'react';
import type { VideoPlayer } from '@/platform/media/video-player';
import { createVideoControls } from './video-controls';

interface Options {
  enabled: boolean;
  autoPlay: boolean;
  ready: boolean;
}

/**
 * Connects the video controls to a player, which the caller must keep as long as the viewer is
 * open.
 */
export function useVideoViewerControls(player: VideoPlayer, { enabled, autoPlay, ready }: Options) {
  const [controls] = useState(() => createVideoControls(player));
  useEffect(() => controls.follow(), [controls]);
  useEffect(
    () => controls.adapt({ enabled, autoPlay, ready }),
    [controls, enabled, autoPlay, ready],
  );
  const { state, ...actions } = controls;
  return { ...useSyncExternalStore(state.subscribe, state.get), ...actions };
}
