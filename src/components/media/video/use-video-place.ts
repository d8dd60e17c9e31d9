import { type RefObject, useEffect, useLayoutEffect } from 'react';
import type { VideoPlayer } from '@/platform/media/video-player';

/** In seconds. Its owner stays when a call takes the video off the screen. */
export type VideoPlace = RefObject<number>;

/** A new player goes on where the one before it stood. */
export function useVideoPlace(player: VideoPlayer, place?: VideoPlace): void {
  useEffect(() => {
    if (!place) return;
    return player.on('loaded', () => {
      if (place.current > 0) player.seek(place.current);
    });
  }, [player, place]);

  // After the effects the player is gone.
  useLayoutEffect(() => {
    if (!place) return;
    return () => {
      place.current = player.currentTime;
    };
  }, [player, place]);
}
