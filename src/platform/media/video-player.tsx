import {
  type VideoPlayer as NativePlayer,
  VideoView as NativeView,
  useVideoPlayer as useNativePlayer,
} from 'expo-video';
import { type ReactNode, useEffect, useMemo } from 'react';
import { Platform, type StyleProp, type ViewStyle } from 'react-native';
import { openVideo, returnSoundToCall } from './sound-mode';

/** Whether a file plays only when its name ends as that of a video. */
export const PLAYS_BY_NAME: boolean = Platform.OS === 'ios';

export interface VideoSize {
  width: number;
  height: number;
}

export interface VideoPlayerEvents {
  playing: boolean;
  /** Seconds; comes every `timeUpdateInterval` seconds while playing. */
  time: number;
  /** Seconds, and the size of the first picture where there is one. */
  loaded: { duration: number; size: VideoSize | null };
  size: VideoSize;
  ended: undefined;
  error: Error;
}

/** Once its component is gone, every use may fail. */
export interface VideoPlayer {
  readonly playing: boolean;
  /** Seconds. */
  readonly currentTime: number;
  /** Seconds; 0 while unknown. */
  readonly duration: number;
  readonly size: VideoSize | null;
  /** Seconds; 0 at first, for no updates. */
  readonly timeUpdateInterval: number;
  setTimeUpdateInterval(seconds: number): void;
  /** Settles when the file is loaded, and fails when it can't be played. `null` lets go of it. */
  load(uri: string | null): Promise<void>;
  play(): void;
  pause(): void;
  /** Plays from the start. */
  replay(): void;
  seek(seconds: number): void;
  /** Gives the function that ends it. */
  on<Name extends keyof VideoPlayerEvents>(
    event: Name,
    listener: (value: VideoPlayerEvents[Name]) => void,
  ): () => void;
}

export interface VideoViewProps {
  player: VideoPlayer;
  /** The system's own controls. */
  controls?: boolean;
  /** Also after each further `load`. */
  onFirstFrame?: () => void;
  style?: StyleProp<ViewStyle>;
}

const natives = new WeakMap<VideoPlayer, NativePlayer>();

/** One player for the component's life. It has no file until `load`. */
export function useVideoPlayer(): VideoPlayer {
  const native = useNativePlayer(null);
  // Those who hold the player must not get another one at the next drawing.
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
