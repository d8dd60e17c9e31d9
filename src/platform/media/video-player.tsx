import {
  type VideoPlayer as NativePlayer,
  VideoView as NativeView,
  useVideoPlayer as useNativePlayer,
} from 'expo-video';
import { type ReactNode, useEffect, useMemo } from 'react';
import { Platform, type StyleProp, type ViewStyle } from 'react-native';
import { openVideo, returnSoundToCall } from './sound-mode';

/** Whether a file plays only if its name has a video's extension. */
export const PLAYS_BY_NAME: boolean = Platform.OS === 'ios';

export interface VideoSize {
  width: number;
  height: number;
}

export interface VideoPlayerEvents {
  playing: boolean;
  /**
   * The current time in seconds, sent every `timeUpdateInterval` seconds. While paused, only
   * Android sends it.
   */
  time: number;
  /** The duration in seconds, and the size of the first frame if there is one. */
  loaded: { duration: number; size: VideoSize | null };
  size: VideoSize;
  ended: undefined;
  error: Error;
}

/** Once the component that called `useVideoPlayer` is gone, every call may throw. */
export interface VideoPlayer {
  readonly playing: boolean;
  /** In seconds. */
  readonly currentTime: number;
  /** In seconds. 0 while unknown. */
  readonly duration: number;
  readonly size: VideoSize | null;
  /**
   * Whether the loaded video can be seen. If a browser can't decode the picture, it plays only the
   * sound. Always true on phones.
   */
  readonly hasPicture: boolean;
  /** In seconds. The default 0 means no updates. */
  readonly timeUpdateInterval: number;
  setTimeUpdateInterval(seconds: number): void;
  /**
   * The events `loaded` and `error` tell whether the file can be played. On phones, the promise
   * resolves either way. `null` releases the file.
   */
  load(uri: string | null): Promise<void>;
  play(): void;
  pause(): void;
  replay(): void;
  seek(seconds: number): void;
  /** Returns the function that unsubscribes. */
  on<Name extends keyof VideoPlayerEvents>(
    event: Name,
    listener: (value: VideoPlayerEvents[Name]) => void,
  ): () => void;
}

export interface VideoViewProps {
  player: VideoPlayer;
  /** Whether to show the system's own controls. */
  controls?: boolean;
  /** Called again after each further `load`. */
  onFirstFrame?: () => void;
  style?: StyleProp<ViewStyle>;
}

const natives = new WeakMap<VideoPlayer, NativePlayer>();

/** The player exists as long as the component. It has no file before `load`. */
export function useVideoPlayer(): VideoPlayer {
  const native = useNativePlayer(null);
  // The player must stay the same object when the component renders again.
  return useMemo(() => playerOver(native), [native]);
}

/** Shows the whole picture, fitted into the view. */
export function VideoView({ player, controls = false, ...props }: VideoViewProps): ReactNode {
  useEffect(openVideo, []);
  return (
    <NativeView
      player={natives.get(player)}
      nativeControls={controls}
      contentFit="contain"
      surfaceType="textureView"
      useExoShutter={false}
      fullscreenOptions={{ enable: false }}
      allowsPictureInPicture={false}
      onFirstFrameRender={props.onFirstFrame}
      style={props.style}
    />
  );
}

function playerOver(native: NativePlayer): VideoPlayer {
  const player: VideoPlayer = {
    hasPicture: true,
    get playing() {
      return native.playing;
    },
    get currentTime() {
      return native.currentTime;
    },
    get duration() {
      return native.duration;
    },
    get size() {
      return (native.videoTrack ?? native.availableVideoTracks[0])?.size ?? null;
    },
    get timeUpdateInterval() {
      return native.timeUpdateEventInterval;
    },
    setTimeUpdateInterval(seconds) {
      native.timeUpdateEventInterval = seconds;
    },
    load: (uri) => native.replaceAsync(uri),
    play: () => native.play(),
    pause: () => native.pause(),
    replay: () => native.replay(),
    seek(seconds) {
      native.currentTime = seconds;
    },
    on(event, listener) {
      const subscription = subscribe[event](native, listener);
      return () => subscription.remove();
    },
  };
  natives.set(player, native);
  native.addListener('playingChange', returnSoundToCall);
  return player;
}

const subscribe: {
  [Name in keyof VideoPlayerEvents]: (
    native: NativePlayer,
    tell: (value: VideoPlayerEvents[Name]) => void,
  ) => { remove(): void };
} = {
  playing: (native, tell) =>
    native.addListener('playingChange', ({ isPlaying }) => tell(isPlaying)),
  time: (native, tell) => native.addListener('timeUpdate', ({ currentTime }) => tell(currentTime)),
  loaded: (native, tell) =>
    native.addListener('sourceLoad', ({ duration, availableVideoTracks: [track] }) =>
      tell({ duration, size: track?.size ?? null }),
    ),
  size: (native, tell) =>
    native.addListener('videoTrackChange', ({ videoTrack }) => {
      if (videoTrack) tell(videoTrack.size);
    }),
  ended: (native, tell) => native.addListener('playToEnd', () => tell(undefined)),
  error: (native, tell) =>
    native.addListener('statusChange', ({ status, error }) => {
      if (status === 'error') tell(new Error(error?.message));
    }),
};
