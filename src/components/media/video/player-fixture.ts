import { vi } from 'vitest';
import type { VideoPlayer, VideoPlayerEvents } from '@/platform/media/video-player';

type Tell = <Name extends keyof VideoPlayerEvents>(
  event: Name,
  value: VideoPlayerEvents[Name],
) => void;

/**
 * Returns a fake video player, which shows no video, and `tell`, which reports an event to the
 * player's listeners.
 */
export function playVideoPlayer(duration = 60) {
  const listeners = new Map<string, Set<(value: never) => void>>();
  const tell: Tell = (event, value) => {
    for (const listener of listeners.get(event) ?? []) listener(value as never);
  };
  const setPlaying = (playing: boolean) => {
    if (player.playing === playing) return;
    player.playing = playing;
    tell('playing', playing);
  };
  const player = {
    playing: false as boolean,
    ...{ currentTime: 0, duration, size: null, hasPicture: true, timeUpdateInterval: 0 },
    setTimeUpdateInterval: vi.fn(),
    load: vi.fn(async (_uri: string | null) => {}),
    play: vi.fn(() => setPlaying(true)),
    pause: vi.fn(() => setPlaying(false)),
    replay: vi.fn(() => {
      player.currentTime = 0;
      setPlaying(true);
    }),
    seek(seconds: number) {
      player.currentTime = seconds;
    },
    on(event, listener) {
      const audience = listeners.get(event) ?? new Set();
      listeners.set(event, audience.add(listener as never));
      return () => audience.delete(listener as never);
    },
  } satisfies VideoPlayer;
  return { player, tell };
}
