import { logFailure } from '@/lib/errors';
import { createSnapshot } from '@/lib/snapshot';
import { appState } from '@/platform/app-state';
import type { VideoPlayer } from '@/platform/media/video-player';
import { videoTime } from './video-time';

export const VIDEO_CONTROLS_HIDE_MS = 3000;
const TIME_UPDATES_S = 0.25;

/** Things a finger can do. The controls stay visible meanwhile. */
type Interaction = 'touch' | 'zoom' | 'button' | 'seek';

interface Conditions {
  /** False for a gallery page that isn't on the screen. */
  enabled: boolean;
  autoPlay: boolean;
  /** Whether the first frame has been drawn. */
  ready: boolean;
}

/**
 * The controls over one video, and what they do to its player:
 *
 *   hidden ──a tap──> shown ──3 s of playing without a touch──> hidden
 *                       └──a tap──> hidden
 *
 * At the end of the video and when the user leaves the app, the controls appear by themselves and
 * stay. Leaving the app also pauses the video.
 */
export function createVideoControls(player: VideoPlayer) {
  const state = createSnapshot({
    visible: false,
    playing: player.playing,
    /** Position and duration are in seconds. */
    position: player.currentTime,
    duration: player.duration,
    scrubbing: false,
  });
  const interactions = new Set<Interaction>();
  let conditions: Conditions | undefined;
  let isInFront = appState.current === 'active';
  /** Whether the video may start by itself. Leaving the app or the gallery page ends that. */
  let isArmed = false;
  let hasEnded = false;
  let hiding: ReturnType<typeof setTimeout> | undefined;

  const isUsable = () => conditions?.enabled === true && isInFront;

  function show(change: Partial<ReturnType<typeof state.get>>): void {
    state.set({ ...state.get(), ...change });
  }

  /** Restarts the countdown that hides the controls, if they may be hidden. */
  function hideLater(): void {
    clearTimeout(hiding);
    const { visible, playing } = state.get();
    if (!visible || !playing || interactions.size > 0 || !isUsable()) return;
    hiding = setTimeout(() => show({ visible: false }), VIDEO_CONTROLS_HIDE_MS);
  }

  const pause = () => attempt('pause_failed', () => player.pause());

  function playOn(): void {
    const { currentTime, duration } = player;
    const isOver = hasEnded || (duration > 0 && currentTime >= duration);
    if (isOver) {
      player.replay();
      hasEnded = false;
      show({ position: 0 });
    } else player.play();
  }

  function forgetFingers(visible: boolean): void {
    interactions.clear();
    show({ scrubbing: false, visible });
    hideLater();
  }

  function arm({ enabled, autoPlay }: Conditions): void {
    if (enabled && !autoPlay) return;
    isArmed = enabled && isInFront;
    forgetFingers(false);
    if (!enabled) pause();
  }

  function disarm(): void {
    if (!conditions) return;
    const { enabled, autoPlay } = conditions;
    if (enabled && !autoPlay) return;
    isArmed = false;
    if (enabled) pause();
  }

  function beginInteraction(interaction: Interaction): void {
    if (!conditions?.enabled) return;
    interactions.add(interaction);
    hideLater();
  }

  function endInteraction(interaction: Interaction): void {
    interactions.delete(interaction);
    hideLater();
  }

  return {
    state,
    beginInteraction,
    endInteraction,

    /** Starts to follow the player. The returned function stops following it, and pauses it. */
    follow(): () => void {
      const updatesBefore = player.timeUpdateInterval;
      player.setTimeUpdateInterval(TIME_UPDATES_S);
      const stops = [
        player.on('playing', (playing) => {
          show({ playing });
          hideLater();
        }),
        player.on('time', (position) => {
          if (!state.get().scrubbing) show({ position });
        }),
        player.on('loaded', ({ duration }) => show({ duration })),
        player.on('ended', () => {
          hasEnded = true;
          show({ playing: false, position: player.duration, visible: true });
          hideLater();
        }),
        appState.subscribe((now) => {
          isInFront = now === 'active';
          if (isInFront) return hideLater();
          isArmed = false;
          forgetFingers(true);
          pause();
        }),
      ];
      return () => {
        clearTimeout(hiding);
        conditions = undefined;
        // The player may no longer exist. Then there is nothing to pause.
        attempt('pause_failed', () => {
          for (const stop of stops) stop();
          player.pause();
          player.setTimeUpdateInterval(updatesBefore);
        });
      };
    },

    adapt(next: Conditions): void {
      if (next.enabled !== conditions?.enabled || next.autoPlay !== conditions.autoPlay) {
        disarm();
        conditions = next;
        arm(next);
      }
      conditions = next;
      if (next.autoPlay && next.enabled && next.ready && isArmed) {
        attempt('auto_play_failed', playOn);
      }
    },

    toggleControls(): void {
      if (!conditions?.enabled) return;
      show({ visible: !state.get().visible });
      hideLater();
    },

    togglePlayback(): void {
      if (!isUsable() || state.get().scrubbing) return;
      show({ visible: true });
      hideLater();
      attempt('playback_control_failed', () => {
        if (player.playing) player.pause();
        else playOn();
      });
    },

    beginScrub(): void {
      if (!isUsable() || !(player.duration > 0)) return;
      beginInteraction('seek');
      show({ scrubbing: true, visible: true });
      pause();
    },

    seek(seconds: number): void {
      if (!isUsable() || !state.get().scrubbing) return;
      attempt('seek_failed', () => {
        const position = videoTime(seconds, player.duration);
        player.seek(position);
        show({ position });
        hasEnded = position >= player.duration;
      });
    },

    finishScrub(resume: boolean): void {
      const { scrubbing } = state.get();
      show({ scrubbing: false });
      endInteraction('seek');
      // A video that the user has moved to its end doesn't continue, because browsers would start
      // it again from the beginning.
      if (scrubbing && resume && !hasEnded && isUsable()) {
        attempt('seek_resume_failed', () => player.play());
      }
    },
  };
}

function attempt(event: string, action: () => void): void {
  try {
    action();
  } catch (error) {
    logFailure(`[video-viewer] ${event}`, {})(error);
  }
}
