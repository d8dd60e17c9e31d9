import { logFailure } from '@/lib/errors';
import { createSnapshot } from '@/lib/snapshot';
import type { AppState } from '@/platform/app-state';
import type { AudioPlayer } from '@/platform/media/audio-player';
import type { AudioRecorder } from '@/platform/media/audio-recorder';
import type { Permission } from '@/platform/permissions';
import { levelFrom } from './view/voice-levels';

const LONGEST_MS = 60_000;
const SHORTEST_MS = 1000;
const TICK_MS = 120;

export interface VoiceRecordingState {
  phase: 'preparing' | 'recording' | 'paused';
  /** The recorded length in full seconds. */
  seconds: number;
  /**
   * The heights of the bars in the wave, up to 1. While recording, one is added every `TICK_MS`.
   */
  levels: readonly number[];
  /** Whether the file is finished: the user can listen to it, but not continue recording. */
  isComplete: boolean;
  isPlaying: boolean;
}

/** A recording that was interrupted by the app lock, and is kept until the app is unlocked. */
export interface HeldClip extends Pick<VoiceRecordingState, 'seconds' | 'levels'> {
  file: Promise<string | null>;
}

/**
 * Why a voice note is missing that the user wanted to send. It is "tooShort" if less than a second
 * was recorded, for example because the microphone was ready late, and "failed" if the microphone
 * or the file has failed.
 */
export type RecordingMishap = 'tooShort' | 'failed';

export interface VoiceRecordingPorts {
  /** An earlier recording. It can be played and sent, but not continued. */
  held?: HeldClip;
  askMicPermission(): Promise<Permission>;
  prepareRecorder(): Promise<AudioRecorder>;
  canPreviewWhilePaused: boolean;
  createPlayer(uri: string): AudioPlayer;
  removeFile(uri: string): void;
  now(): number;
  onSend(fileUri: string, durationMs: number): void;
  /** Called if there is nothing to send. Without a `mishap` the user needn't be told why. */
  onCancel(mishap?: RecordingMishap): void;
  onNoPermission(): void;
}

/**
 * One voice note, from the microphone to its file:
 *
 *   preparing ──> recording <──> paused
 *       │             │             │
 *       └─────────────┴─────────────┴──> `send`, `discard`, `leave` (the page) or `hold` (app lock)
 *
 * Only the first of these four counts. It frees the microphone. `send` and `hold` keep the file.
 *
 * A call stops the recording for good, and so does listening to it on devices that can't play
 * unfinished files. The user can then still send the note, but not continue it.
 */
export function createVoiceRecording(ports: VoiceRecordingPorts) {
  const { held } = ports;
  const state = createSnapshot<VoiceRecordingState>({
    ...(held
      ? { phase: 'paused', seconds: held.seconds, levels: held.levels, isComplete: true }
      : { phase: 'preparing', seconds: 0, levels: [], isComplete: false }),
    isPlaying: false,
  });
  let recorder: AudioRecorder | undefined;
  let completion = held?.file;
  let player: AudioPlayer | undefined;
  let timer: ReturnType<typeof setInterval> | undefined;
  let isClosing = false;
  let isAway = false;
  const openedAt = ports.now();
  /** The recorded time, without the stretch that began at `since`. */
  let recordedMs = held ? held.seconds * 1000 : 0;
  let since: number | undefined;

  const show = (change: Partial<VoiceRecordingState>) => state.set({ ...state.get(), ...change });

  const elapsedMs = () =>
    Math.min(LONGEST_MS, recordedMs + (since === undefined ? 0 : ports.now() - since));

  const elapsedSeconds = () => Math.floor(elapsedMs() / 1000);

  async function start(): Promise<void> {
    if (held) return;
    try {
      const { granted, canAskAgain } = await ports.askMicPermission();
      if (isClosing) return;
      if (!granted) {
        console.warn('[voice] 麦克风权限未授予,改走引导层', { granted, canAskAgain });
        isClosing = true;
        return ports.onNoPermission();
      }
      const prepared = await ports.prepareRecorder();
      if (isClosing) return forget({ uri: await prepared.stop() });
      recorder = prepared;
      if (isAway) show({ phase: 'paused' });
      else run(prepared);
    } catch (error) {
      logFailure('[voice] 录音启动失败')(error);
      await cancel('failed');
    }
  }

  function run(active: AudioRecorder): void {
    active.record();
    since = ports.now();
    show({ phase: 'recording' });
    timer = setInterval(tick, TICK_MS);
    tick();
  }

  function tick(): void {
    const level = levelFrom(attempt('getStatus 取 metering 失败', () => recorder?.level()));
    show({ seconds: elapsedSeconds(), levels: [...state.get().levels, level] });
    if (elapsedMs() >= LONGEST_MS) void send();
  }

  function endStretch(): void {
    clearInterval(timer);
    recordedMs = elapsedMs();
    since = undefined;
  }

  /** Finishes the file. Recording can't continue afterwards. */
  function complete(): Promise<string | null> {
    if (!recorder) return completion ?? Promise.resolve(null);
    endStretch();
    show({ isComplete: true });
    completion ??= recorder.stop().catch((error) => {
      logFailure('[voice] recorder.stop 失败')(error);
      return null;
    });
    return completion;
  }

  function togglePause(): void {
    const { phase, isComplete } = state.get();
    if (isClosing || isComplete || phase === 'preparing') return;
    if (phase === 'recording') {
      endStretch();
      attempt('recorder.pause 失败', () => recorder?.pause());
      show({ phase: 'paused', seconds: elapsedSeconds() });
      return;
    }
    removePlayer();
    attempt('recorder.record 续录失败', () => recorder && run(recorder));
  }

  async function togglePreview(): Promise<void> {
    const current = player;
    if (state.get().isPlaying) {
      attempt('试听暂停失败', () => current?.pause());
      show({ isPlaying: false });
    } else if (current) {
      await replay(current).catch(logFailure('[voice] 试听重播失败'));
    } else await listen();
  }

  async function replay(current: AudioPlayer): Promise<void> {
    await current.seekTo(0);
    if (player !== current) return;
    current.play();
    show({ isPlaying: true });
  }

  async function listen(): Promise<void> {
    const { isComplete } = state.get();
    const isPlayable = ports.canPreviewWhilePaused && !isComplete;
    const uri = isPlayable ? recorder?.uri : await complete();
    // While the recorder was finishing the file, the user may have sent the note or pressed the
    // play button again.
    if (isClosing || player) return;
    if (!uri) {
      const { canPreviewWhilePaused } = ports;
      console.warn('[voice] 试听拿不到 uri', { canPreviewWhilePaused, finalized: isComplete });
      return;
    }
    attempt('试听创建播放器失败', () => {
      const created = ports.createPlayer(uri);
      player = created;
      created.onStatus((status) => {
        if (player !== created || status.state !== 'finished') return;
        show({ isPlaying: false });
        attempt('试听播完暂停失败', () => created.pause());
      });
      created.play();
      show({ isPlaying: true });
    });
  }

  function removePlayer(): void {
    const old = player;
    player = undefined;
    show({ isPlaying: false });
    attempt('player.remove 失败', () => old?.release());
  }

  /** Ends the recording and returns its file. Returns null if that is already being done. */
  async function close(): Promise<{ uri: string | null } | null> {
    if (isClosing) return null;
    isClosing = true;
    removePlayer();
    return { uri: await complete() };
  }

  function forget(clip: { uri: string | null }): void {
    const { uri } = clip;
    if (uri) attempt('删除录音失败', () => ports.removeFile(uri));
  }

  async function send(): Promise<void> {
    // The note is as long as the screen shows, without the time that the recorder takes to stop.
    const durationMs = Math.max(state.get().seconds, elapsedSeconds()) * 1000;
    // Whether the user may have spoken although less than a second was recorded, because the
    // microphone was ready late.
    const wasInVain = state.get().phase === 'preparing' || ports.now() - openedAt >= SHORTEST_MS;
    const clip = await close();
    if (!clip) return;
    const isLongEnough = durationMs >= SHORTEST_MS;
    if (clip.uri && isLongEnough) return ports.onSend(clip.uri, durationMs);
    forget(clip);
    if (isLongEnough) ports.onCancel('failed');
    else ports.onCancel(wasInVain ? 'tooShort' : undefined);
  }

  async function cancel(mishap?: RecordingMishap): Promise<void> {
    const clip = await close();
    if (!clip) return;
    forget(clip);
    ports.onCancel(mishap);
  }

  /** Drops the recording because the user has left the page. */
  async function leave(): Promise<void> {
    const clip = await close();
    if (clip) forget(clip);
  }

  return {
    state: { get: state.get, subscribe: state.subscribe },
    ...{ start, togglePause, togglePreview, send },
    discard: () => cancel(),

    /**
     * Finishes the recording because a call or meeting needs the microphone. The recorded part can
     * still be played and sent, unless it is shorter than a second.
     */
    async interrupt(): Promise<void> {
      if (isClosing) return;
      if (elapsedMs() < SHORTEST_MS) return cancel();
      show({ phase: 'paused', seconds: elapsedSeconds() });
      await complete();
    },

    /**
     * Pauses while the app is in the background. When it comes back, the recorder is paused again,
     * because phones resume recordings by themselves.
     */
    follow(app: AppState): void {
      const { phase, isComplete } = state.get();
      isAway = app === 'background';
      if (isAway && phase === 'recording') togglePause();
      if (app !== 'active' || phase !== 'paused' || isComplete) return;
      attempt('recorder.pause 失败', () => recorder?.pause());
    },

    leave,

    /**
     * Ends the recording because the app was locked, and returns it so that the user can still send
     * it after unlocking. If it is shorter than a second, it is dropped.
     */
    hold(): HeldClip | undefined {
      if (isClosing || elapsedMs() < SHORTEST_MS) {
        void leave();
        return undefined;
      }
      isClosing = true;
      removePlayer();
      const file = complete();
      return { file, seconds: elapsedSeconds(), levels: state.get().levels };
    },
  };
}

function attempt<T>(text: string, action: () => T): T | undefined {
  try {
    return action();
  } catch (error) {
    return logFailure(`[voice] ${text}`)(error);
  }
}
