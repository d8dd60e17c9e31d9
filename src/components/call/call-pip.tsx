import type { ReactNode } from 'react';
import { Animated, Pressable, StyleSheet, useWindowDimensions } from 'react-native';
import { usePageWidth } from '@/hooks/use-page-width';
import { useT } from '@/i18n/i18n';
import { CallColors, CallMetrics } from '@/theme/call-design';
import { useDraggable } from './hooks/use-draggable';

const { w, h, radius, right, bottom } = CallMetrics.pip;

/** The smallest distance between the small, movable video and the top edge of the screen. */
const ROOM_ABOVE = 80;
const ROOM_BELOW = 24;

interface Props {
  children?: ReactNode;
  onPress?: () => void;
  /**
   * The height of the controls at the bottom of the screen, which the small picture must not cover.
   */
  controlsHeight?: number;
}

/** The small picture of a video call, which the user can drag out of the way. */
export function CallPip({ children, onPress, controlsHeight = 0 }: Props) {
  const t = useT();
  const width = usePageWidth();
  const { height } = useWindowDimensions();
  const { handlers, style } = useDraggable({
    ...{ initial: { x: 0, y: 0 }, friction: 8 },
    rest: ({ x, y }) => ({
      x: clamp(x, right + w - width, right),
      y: clamp(y, controlsHeight + bottom + h + ROOM_ABOVE - height, bottom - ROOM_BELOW),
    }),
  });

  return (
    <Animated.View
      {...handlers}
      style={[styles.window, { bottom: controlsHeight + bottom }, style]}
    >
      <Pressable
        role="button"
        aria-label={t('切换画面')}
        disabled={!onPress}
        onPress={onPress}
        style={styles.fill}
      >
        {children}
      </Pressable>
    </Animated.View>
  );
}

const clamp = (value: number, from: number, to: number): number =>
  Math.min(Math.max(value, from), to);

const styles = StyleSheet.create({
  window: {
    backgroundColor: CallColors.bar,
    borderRadius: radius,
    boxShadow: '0px 2px 12px rgba(0, 0, 0, 0.35)',
    height: h,
    overflow: 'hidden',
    position: 'absolute',
    right,
    width: w,
  },
  fill: { flex: 1 },
});
