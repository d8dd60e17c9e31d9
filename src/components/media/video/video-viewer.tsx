import { type ReactNode, useEffect, useEffectEvent, useState } from 'react';
import { Pressable, StyleSheet, View, type ViewStyle } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { IconPause24, IconPlayFill24 } from '@/components/icons';
import { MediaTransferOverlay } from '@/components/media/media-transfer-overlay';
import { ViewerBackButton } from '@/components/media/viewer-back-button';
import { BlurTarget, BlurTargetProvider, GlassSurface } from '@/components/ui/glass-surface';
import { useT } from '@/i18n/i18n';
import type { VideoPlayer, VideoSize } from '@/platform/media/video-player';
import { C, S } from '@/theme/tokens';
import { useVideoViewerControls } from './use-video-viewer-controls';
import { VideoFirstFrameTransition } from './video-first-frame-transition';
import { VIDEO_SEEK_BAR_HEIGHT, VideoSeekBar } from './video-seek-bar';
import { VideoViewport } from './video-viewport';

const BUTTON = 48;

interface Props {
  /** The player, with the video loaded. The caller must keep it as long as the viewer is open. */
  player: VideoPlayer;
  /** Shows a close button that calls this function. */
  onClose?: () => void;
  /**
   * Width and height as the message claims them. They limit how far a zoomed video can be moved.
   * Without them, the viewer uses the size that the player reports. On phones that size ignores the
   * rotation, so it is wrong for videos filmed upright.
   */
  width?: number;
  height?: number;
  /**
   * Called with `true` when the viewer needs all touches, for example to zoom. The gallery's page
   * must not turn until it is called with `false`.
   */
  onPagingLockChange?: (locked: boolean) => void;
  onFirstFrame?: () => void;
  /** False for a gallery page that isn't on the screen. */
  active?: boolean;
  autoPlay: boolean;
  /** Whether the first frame has been drawn. Until then the poster is visible. */
  ready: boolean;
  poster?: ReactNode;
  transparentBackground?: boolean;
}

/** Plays a video over the whole screen. A tap shows the controls. */
export function VideoViewer(props: Props) {
  const { player, active = true, autoPlay, ready, onClose } = props;
  const t = useT();
  const bottom = useSafeAreaInsets().bottom + S.lg;
  const controls = useVideoViewerControls(player, { enabled: active, autoPlay, ready });
  const { playing, scrubbing } = controls;
  const { width = 0, height = 0 } = props;
  const filmed = useVideoSize(player);
  const size = filmed && !(width && height) ? filmed : { width, height };
  const [zoomed, setZoomed] = useState(false);
  const [pressed, setPressed] = useState(false);
  usePagingLock(zoomed || scrubbing || pressed, props.onPagingLockChange);

  const isShown = active && controls.visible;
  const isPausable = playing || scrubbing;
  const background = !props.transparentBackground && styles.black;
  return (
    <BlurTargetProvider style={[styles.root, background, !active && styles.untouchable]}>
      <BlurTarget style={[StyleSheet.absoluteFill, background]}>
        {isShown && <View style={[styles.band, { bottom }]} />}
        <View style={[StyleSheet.absoluteFill, styles.untouchable]}>{props.poster}</View>
        <VideoFirstFrameTransition ready={ready} active={active}>
          <VideoViewport
            player={player}
            size={size}
            onTap={controls.toggleControls}
            onInteractionStart={controls.beginInteraction}
            onInteractionEnd={controls.endInteraction}
            onZoomChange={setZoomed}
            onFirstFrame={props.onFirstFrame}
          />
        </VideoFirstFrameTransition>
      </BlurTarget>
      {!player.hasPicture && !isShown && <MediaTransferOverlay failed="forever" />}
      {onClose && <ViewerBackButton onPress={onClose} />}
      {isShown && (
        <>
          <View style={styles.centre}>
            <Pressable
              role="button"
              aria-label={t(isPausable ? '暂停' : '播放')}
              disabled={scrubbing}
              onPressIn={() => {
                setPressed(true);
                controls.beginInteraction('button');
              }}
              onPressOut={() => {
                setPressed(false);
                controls.endInteraction('button');
              }}
              onPress={controls.togglePlayback}
            >
              <GlassSurface
                whiteAlpha={0.1}
                blurRadius={24}
                glassStyle="clear"
                style={styles.button}
              >
                <View>
                  {isPausable ? (
                    <IconPause24 color={C.white} />
                  ) : (
                    <IconPlayFill24 color={C.white} />
                  )}
                </View>
              </GlassSurface>
            </Pressable>
          </View>
          <View style={[styles.seekRow, { bottom }]}>
            <VideoSeekBar
              position={controls.position}
              duration={controls.duration}
              onBegin={controls.beginScrub}
              onSeek={controls.seek}
              onFinish={controls.finishScrub}
            />
          </View>
        </>
      )}
    </BlurTargetProvider>
  );
}

function useVideoSize(player: VideoPlayer): VideoSize | null {
  const [size, setSize] = useState(player.size);
  useEffect(() => {
    const stops = [
      player.on('loaded', (loaded) => loaded.size && setSize(loaded.size)),
      player.on('size', setSize),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }, [player]);
  return size;
}

function usePagingLock(locked: boolean, onChange?: (locked: boolean) => void): void {
  const report = useEffectEvent((next: boolean) => onChange?.(next));
  useEffect(() => report(locked), [locked]);
  useEffect(() => () => report(false), []);
}

const styles = StyleSheet.create({
  /** Lets browsers turn the gallery's pages by a swipe, but not zoom the whole screen. */
  root: { flex: 1, overflow: 'hidden', touchAction: 'pan-x' } as ViewStyle,
  black: { backgroundColor: C.black },
  untouchable: { pointerEvents: 'none' },
  band: {
    backgroundColor: C.black,
    height: VIDEO_SEEK_BAR_HEIGHT,
    left: 0,
    pointerEvents: 'none',
    position: 'absolute',
    right: 0,
  },
  centre: {
    ...StyleSheet.absoluteFill,
    alignItems: 'center',
    justifyContent: 'center',
    pointerEvents: 'box-none',
  },
  button: {
    alignItems: 'center',
    borderColor: 'rgba(255,255,255,0.1)',
    borderRadius: BUTTON / 2,
    borderWidth: 1,
    height: BUTTON,
    justifyContent: 'center',
    overflow: 'hidden',
    width: BUTTON,
  },
  seekRow: { left: S.lg, position: 'absolute', right: S.lg },
});
