import { messageOf } from '@/lib/errors';
import { createSnapshot } from '@/lib/snapshot';
import { whileCurrent } from '@/lib/while-current';
import type { AudioPlayer, AudioStatus } from '@/platform/media/audio-player';

const SILENT = { playing: false, loading: false, positionMs: 0, hasFailed: false };

interface VoiceNotePorts {
  /**
   * Returns a file to play, which may have to be downloaded. Null if there is none, or if the voice
   * note is no longer wanted.
   */
  find(isCurrent: () => boolean): Promise<string | null>;
  createPlayer(uri: string): AudioPlayer;
}

/**
 * Plays one voice note while its screen is visible:
 *
 *   silent ──a tap──> loading ──> playing ──a tap──> silent, with the wave where it stopped
 *     ↑                              │
 *     └────────the end───────────────┘
 *
 * The next tap plays from the start again. Leaving the screen stops the sound, or prevents it if the
 * file is still loading.
 */
export function createVoiceNote({ find, createPlayer }: VoiceNotePorts) {
  const state = createSnapshot(SILENT);
  let player: AudioPlayer | undefined;
  let unsubscribe: (() => void) | undefined;
  let isActive = false;
  /**
   * Grows when the user starts the voice note or leaves the screen, so that an earlier start whose
   * file arrives late plays nothing.
   */
  let request = 0;

  const show = (change: Partial<ReturnType<typeof state.get>>) =>
    state.set({ ...state.get(), ...change });

  async function play(step: <V>(work: Promise<V>) => Promise<V>): Promise<void> {
    if (player) await step(player.seekTo(0));
    else {
      const own = request;
      const uri = await step(find(() => request === own));
      if (!uri) return;
      player = createPlayer(uri);
      unsubscribe = player.onStatus(follow);
    }
    player.play();
    show({ playing: true, positionMs: 0 });
  }

  function follow({ currentTime, state: now }: AudioStatus): void {
    if (now === 'playing') show({ playing: true, positionMs: Math.round(currentTime * 1000) });
    if (now === 'paused') show({ playing: false });
    if (now !== 'finished') return;
    show({ playing: false, positionMs: 0 });
    attempt('播放结束后暂停失败', () => player?.pause());
  }

  return {
    state,

    async toggle(): Promise<void> {
      const { loading, playing } = state.get();
      if (loading || !isActive) return;
      if (playing) {
        attempt('暂停失败', () => {
          player?.pause();
          show({ playing: false });
        });
        return;
      }
      request += 1;
      show({ loading: true, hasFailed: false });
      const outcome = await whileCurrent(() => request, play).catch((error) => {
        warn('播放失败', error);
        show({ playing: false, hasFailed: true });
      });
      if (outcome !== 'stale') show({ loading: false });
    },

    /**
     * Lets the user play the voice note until the returned function is called, which also stops it.
     */
    enter(): () => void {
      isActive = true;
      state.set(SILENT);
      return () => {
        isActive = false;
        request += 1;
        const left = player;
        player = undefined;
        attempt('离开会话时暂停失败', () => left?.pause());
        attempt('播放监听移除失败', () => unsubscribe?.());
        attempt('播放器释放失败', () => left?.release());
        unsubscribe = undefined;
      };
    },
  };
}

function attempt(failure: string, action: () => void): void {
  try {
    action();
  } catch (error) {
    warn(failure, error);
  }
}

/**
 * Logs an error without the addresses in it, because with some of them anybody can download the
 * encrypted voice note.
 */
function warn(text: string, error: unknown): void {
  const message = messageOf(error)
    .replace(/(https?|file):\/\/\S*/gi, '[uri]')
    .replace(/\/(private|var|data)\/\S*/gi, '[path]');
  console.warn(`[voice] ${text}`, message.slice(0, 160));
}
