import { useEffect, useRef, useState } from 'react';
import { Animated, PanResponder, Platform, type ScrollView } from 'react-native';
import { useLasting } from '@/lib/use-lasting';
import { NATIVE_DRIVER } from '@/platform/views/animation';

export const HEADER_H = 360;
/** After scrolling this far, the large picture has turned into the compact header. */
export const COLLAPSE = 80;
const SNAPS = [0, COLLAPSE];

const STRETCH_MAX = 140;
const STRETCH_FACTOR = 0.45;
const PULL_START = 6;

/**
 * Whether the page scrolls on by itself when it stops with a half collapsed header. Phones do that;
 * in browsers `onOffset` does it.
 */
const SNAPS_BY_ITSELF = Platform.OS !== 'web';
const REST_MS = 120;

/** The header's form at the present scroll position. Only the present form has a Back button. */
type Stage = 'cover' | 'compact' | 'bar';

/** Moves the header of a profile while the user scrolls or pulls the page. */
export function useProfileMotion() {
  const page = useRef<ScrollView>(null);
  const rest = useRef<ReturnType<typeof setTimeout>>(undefined);
  const [stage, setStage] = useState<Stage>('cover');
  const [isPulled, setPulled] = useState(false);
  useEffect(() => () => clearTimeout(rest.current), []);

  const { onOffset } = useLasting({
    onOffset(offset: number): void {
      setStage(stageAt(offset));
      clearTimeout(rest.current);
      if (SNAPS_BY_ITSELF || offset <= 0 || offset >= COLLAPSE) return;
      const y = offset < COLLAPSE / 2 ? 0 : COLLAPSE;
      rest.current = setTimeout(() => page.current?.scrollTo({ y }), REST_MS);
    },
  });
  const [motion] = useState(() => createMotion({ onPull: setPulled, onOffset }));

  const { onScroll, ...values } = motion;
  return {
    ...values,
    stage,
    isPulled,
    scrollProps: {
      ref: page,
      onScroll,
      scrollEventThrottle: 16,
      snapToOffsets: SNAPS,
      snapToEnd: false,
      decelerationRate: 'fast',
      overScrollMode: 'never',
      bounces: false,
    } as const,
  };
}

export type ProfileMotion = ReturnType<typeof useProfileMotion>;

function stageAt(offset: number): Stage {
  if (offset <= 0) return 'cover';
  return offset < 125 ? 'compact' : 'bar';
}

interface Listeners {
  onOffset: (offset: number) => void;
  onPull: (isPulled: boolean) => void;
}

function createMotion({ onOffset, onPull }: Listeners) {
  const scroll = new Animated.Value(0);
  const stretch = new Animated.Value(0);
  let isAtTop = true;

  function release(): void {
    onPull(false);
    Animated.spring(stretch, {
      toValue: 0,
      stiffness: 300,
      damping: 30,
      mass: 1,
      useNativeDriver: NATIVE_DRIVER,
    }).start();
  }

  const { panHandlers } = PanResponder.create({
    onMoveShouldSetPanResponder: (_, { dx, dy }) => isAtTop && dy > PULL_START && dy > Math.abs(dx),
    onPanResponderGrant: () => onPull(true),
    onPanResponderMove: (_, { dy }) =>
      stretch.setValue(Math.min(STRETCH_MAX, Math.max(0, dy * STRETCH_FACTOR))),
    onPanResponderRelease: release,
    onPanResponderTerminate: release,
  });

  return {
    scroll,
    stretch,
    panHandlers,
    onScroll: Animated.event<{ contentOffset: { y: number } }>(
      [{ nativeEvent: { contentOffset: { y: scroll } } }],
      {
        useNativeDriver: NATIVE_DRIVER,
        listener({ nativeEvent: { contentOffset } }) {
          isAtTop = contentOffset.y <= 0;
          onOffset(contentOffset.y);
        },
      },
    ),
  };
}
