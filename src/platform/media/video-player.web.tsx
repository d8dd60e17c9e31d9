import { useEffect, useRef, useState } from 'react';
import { View } from 'react-native';
import { CodedError } from '@/lib/errors';
import { type PlayableAddress, playableAddress } from './playable-address.web';
import type * as Phones from './video-player';

interface BrowserPlayer extends Phones.VideoPlayer {
  readonly element: HTMLVideoElement;
  release(): void;
}

type Listeners = {
  [Name in keyof Phones.VideoPlayerEvents]: Set<(value: Phones.VideoPlayerEvents[Name]) => void>;
};

export const PLAYS_BY_NAME: typeof Phones.PLAYS_BY_NAME = false;

export const useVideoPlayer: typeof Phones.useVideoPlayer = () => {
  const [player] = useState(createPlayer);
  useEffect(() => player.release, [player]);
  return player;
};

export const VideoView: typeof Phones.VideoView = ({ player, controls = false, ...props }) => {
  const { onFirstFrame, style } = props;
  const { element } = player as BrowserPlayer;
  const place = useRef<View>(null);
  const tellFirstFrame = useRef(onFirstFrame);

  useEffect(() => {
    tellFirstFrame.current = onFirstFrame;
  }, [onFirstFrame]);

  useEffect(() => {
    // In the browser, a view's ref is its HTML element.
    const parent = place.current as unknown as HTMLElement;
    const tell = () => tellFirstFrame.current?.();
    parent.append(element);
    // If the first frame was drawn before this view existed, the event below doesn't come again.
    // During a seek, the previous frame is still visible.
    if (element.readyState >= element.HAVE_CURRENT_DATA || element.seeking) tell();
    element.addEventListener('loadeddata', tell);
    return () => {
      element.removeEventListener('loadeddata', tell);
      element.remove();
    };
  }, [element]);

  useEffect(() => {
    element.controls = controls;
  }, [element, controls]);

  return <View ref={place} style={style} />;
};

function createPlayer(): BrowserPlayer {
  const element = document.createElement('video');
  Object.assign(element, { playsInline: true, preload: 'auto' });
  Object.assign(element.style, { height: '100%', objectFit: 'contain', width: '100%' });
  const listeners: Listeners = {
    ...{ playing: new Set(), time: new Set(), loaded: new Set() },
    ...{ size: new Set(), ended: new Set(), error: new Set() },
  };
  let file: PlayableAddress | undefined;
  let settleLoad: ((error?: Error) => void) | undefined;
  let updateEvery = 0;
  let timer: ReturnType<typeof setInterval> | undefined;

  function tell<Name extends keyof Listeners>(
    event: Name,
    value: Phones.VideoPlayerEvents[Name],
  ): void {
    for (const listener of listeners[event]) listener(value);
  }

  element.onplay = () => tell('playing', true);
  element.onpause = () => tell('playing', false);
  element.onended = () => tell('ended', undefined);
  element.onresize = () => {
    const size = sizeOf(element);
    if (size) tell('size', size);
  };
  element.onloadeddata = () => {
    settleLoad?.();
    tell('loaded', { duration: durationOf(element), size: sizeOf(element) });
  };
  element.onerror = () => {
    const error = new CodedError('ERR_VIDEO_UNPLAYABLE', element.error?.message);
    settleLoad?.(error);
    tell('error', error);
  };

  const play = () => {
    // Real failures are reported by the `error` event. `play` also rejects if the browser wants a
    // click first, or if the video is paused before it starts.
    element.play().catch(() => {});
  };

  /** Releases the file. Otherwise the browser would continue to read it. */
  function letGo(): void {
    settleLoad?.(new CodedError('ERR_VIDEO_REPLACED'));
    element.pause();
    element.removeAttribute('src');
    element.load();
    file?.forget();
    file = undefined;
  }

  return {
    element,
    get playing() {
      return !element.paused && !element.ended;
    },
    get currentTime() {
      return element.currentTime;
    },
    get duration() {
      return durationOf(element);
    },
    get size() {
      return sizeOf(element);
    },
    get hasPicture() {
      return sizeOf(element) !== null;
    },
    get timeUpdateInterval() {
      return updateEvery;
    },
    setTimeUpdateInterval(seconds) {
      updateEvery = seconds;
      clearInterval(timer);
      if (seconds <= 0) return;
      timer = setInterval(() => {
        if (!element.paused) tell('time', element.currentTime);
      }, seconds * 1000);
    },
    async load(uri) {
      letGo();
      if (uri === null) return;
      const loaded = new Promise<void>((resolve, reject) => {
        settleLoad = (error) => {
          settleLoad = undefined;
          if (error) reject(error);
          else resolve();
        };
      });
      file = playableAddress(uri);
      element.src = file.address;
      // Without this call, browsers on iPhones show nothing of the film until it is played.
      element.load();
      await loaded;
    },
    play,
    pause: () => element.pause(),
    replay() {
      element.currentTime = 0;
      play();
    },
    seek(seconds) {
      element.currentTime = seconds;
    },
    on(event, listener) {
      listeners[event].add(listener);
      return () => {
        listeners[event].delete(listener);
      };
    },
    release() {
      clearInterval(timer);
      for (const audience of Object.values(listeners)) audience.clear();
      letGo();
    },
  };
}

/** The duration in seconds, or 0 if it is unknown: some recordings don't contain their length. */
const durationOf = ({ duration }: HTMLVideoElement): number =>
  Number.isFinite(duration) ? duration : 0;

const sizeOf = ({ videoWidth: width, videoHeight: height }: HTMLVideoElement) =>
  width && height ? { width, height } : null;
