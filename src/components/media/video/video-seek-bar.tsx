import { useRef, useState } from 'react';
import { type GestureResponderEvent, StyleSheet, View, type ViewStyle } from 'react-native';
import { AppText } from '@/components/ui/app-text';
import { GlassSurface } from '@/components/ui/glass-surface';
import { useT } from '@/i18n/i18n';
import { C, S } from '@/theme/tokens';
import { formatVideoTime, videoSeekPosition, videoTime } from './video-time';

export const VIDEO_SEEK_BAR_HEIGHT = 44;

const STEP_S = 5;
const THUMB = 12;
const KEYS: Record<string, -1 | 1> = {
  ...{ ArrowLeft: -1, ArrowDown: -1, ArrowRight: 1, ArrowUp: 1 },
};

interface Props {
  /** Position and duration are in seconds. */
  position: number;
  duration: number;
  onBegin: () => void;
  onSeek: (seconds: number) => void;
  /** With `resume`, the video plays afterwards, even if it was paused before. */
  onFinish: (resume: boolean) => void;
}

/** Shows how far a video has played. A press or a drag moves to another position. */
export function VideoSeekBar({ position, duration, onBegin, onSeek, onFinish }: Props) {
  const t = useT();
  const [width, setWidth] = useState(0);
  const start = useRef({ x: 0, pageX: 0 });
  const now = videoTime(position, duration);
  const place = duration > 0 ? (now / duration) * width : 0;

  function follow({ nativeEvent }: GestureResponderEvent): void {
    const { x, pageX } = start.current;
    onSeek(videoSeekPosition(x + nativeEvent.pageX - pageX, width, duration));
  }

  function step(direction: -1 | 1): void {
    if (!(duration > 0)) return;
    onBegin();
    onSeek(videoTime(position + direction * STEP_S, duration));
    onFinish(true);
  }

  function onKeyDown(event: KeyboardEvent): void {
    const direction = KEYS[event.key];
    if (!direction) return;
    // The arrow keys seek in the video, and must not turn the gallery's page as well.
    event.stopPropagation();
    event.preventDefault();
    step(direction);
  }

  return (
    <GlassSurface whiteAlpha={0.1} blurRadius={24} glassStyle="clear" style={styles.bar}>
      <Time seconds={position} />
      <View
        role="slider"
        aria-label={t('视频播放进度')}
        aria-valuemin={0}
        aria-valuemax={Math.max(0, duration)}
        aria-valuenow={now}
        aria-valuetext={formatVideoTime(now)}
        accessible
        accessibilityActions={[{ name: 'increment' }, { name: 'decrement' }]}
        onAccessibilityAction={({ nativeEvent }) =>
          step(nativeEvent.actionName === 'increment' ? 1 : -1)
        }
        {...{ onKeyDown }}
        tabIndex={0}
        onLayout={({ nativeEvent }) => setWidth(nativeEvent.layout.width)}
        onStartShouldSetResponder={() => duration > 0}
        onResponderGrant={({ nativeEvent }) => {
          start.current = { x: nativeEvent.locationX, pageX: nativeEvent.pageX };
          onBegin();
          onSeek(videoSeekPosition(nativeEvent.locationX, width, duration));
        }}
        onResponderMove={follow}
        onResponderRelease={(event) => {
          follow(event);
          onFinish(true);
        }}
        onResponderTerminationRequest={() => false}
        onResponderTerminate={() => onFinish(false)}
        style={styles.track}
      >
        <View style={[styles.rail, styles.rest]} />
        <View style={[styles.rail, { width: place }]} />
        <View style={[styles.thumb, { left: place - THUMB / 2 }]} />
      </View>
      <Time seconds={duration} />
    </GlassSurface>
  );
}

const Time = ({ seconds }: { seconds: number }) => (
  <AppText raw numberOfLines={1} style={styles.time}>
    {formatVideoTime(seconds)}
  </AppText>
);

const styles = StyleSheet.create({
  bar: {
    alignItems: 'center',
    borderColor: 'rgba(255,255,255,0.1)',
    borderRadius: VIDEO_SEEK_BAR_HEIGHT / 2,
    borderWidth: 1,
    flexDirection: 'row',
    gap: S.md,
    height: VIDEO_SEEK_BAR_HEIGHT,
    overflow: 'hidden',
    paddingHorizontal: S.lg,
  },
  time: {
    color: C.white,
    fontSize: 13,
    fontVariant: ['tabular-nums'],
    lineHeight: 16,
    minWidth: 33,
    textAlign: 'center',
  },
  /** Touches are measured from the left end of the track, so its children must not catch them. */
  track: {
    cursor: 'pointer',
    flex: 1,
    height: VIDEO_SEEK_BAR_HEIGHT,
    justifyContent: 'center',
    // The focus ring is drawn inside the track, because the bar would cut it off around the track.
    outlineOffset: -8,
    // Keeps a browser from scrolling to the gallery's next picture or video during a drag.
    touchAction: 'none',
    userSelect: 'none',
  } as ViewStyle,
  rail: {
    backgroundColor: C.white,
    borderRadius: 2,
    height: 4,
    pointerEvents: 'none',
    position: 'absolute',
  },
  rest: { left: 0, opacity: 0.28, right: 0 },
  thumb: {
    backgroundColor: C.white,
    borderRadius: THUMB / 2,
    height: THUMB,
    pointerEvents: 'none',
    position: 'absolute',
    width: THUMB,
  },
});
