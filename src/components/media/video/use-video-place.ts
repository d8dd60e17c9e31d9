import { type RefObject, useEffect, useLayoutEffect } from 'react';
import type { VideoPlayer } from '@/platform/media/video-player';

/**
 * Playback position in seconds. It is kept by a component that stays mounted when a call removes
 * the player.
 */
export type VideoPlace = RefObject<number>;

/** Lets a new player continue where the previous one stopped. */
export function useVideoPlace(player: VideoPlayer, place?: VideoPlace): void {
  useEffect(() => {
    if (!place) return;
    return player.on('loaded', () => {
      if (place.current > 0) player.seek(place.current);
    });
  }, [player, place]);

  // This is a layout effect, because the player no longer exists when normal effects are cleaned
  // up.
  useLayoutEffect(() => {
    if (!place) return;
    return () => {
      place.current = player.currentTime;
    };
  }, [player, place]);
}
