import { type ReactElement, useRef, useState } from 'react';
import {
  Animated,
  type NativeScrollEvent,
  type NativeSyntheticEvent,
  Platform,
  StyleSheet,
} from 'react-native';
import {
  Gesture,
  GestureDetector,
  GestureHandlerRootView,
  type GestureType,
} from 'react-native-gesture-handler';
import { NATIVE_DRIVER } from '@/platform/views/animation';

/**
 * Whether the app itself moves the chat list when the user pulls it down. On iPhones, lists do that
 * by themselves.
 */
export const HAS_CONVERSATION_PULL_BOUNCE = Platform.OS === 'android';

/** The list never moves down further than this, however far the finger goes. */
const FARTHEST = 120;

/**
 * How far the finger has to move vertically to start a pull. If it moves this far sideways, there
 * is no pull.
 */
const START = 8;

interface Bounce {
  pull: Animated.Value;
  pan?: GestureType;
  nativeScroll?: GestureType;
}

/** Lets the list follow a finger that pulls it down from its top, with growing resistance. */
export function useConversationPullBounce() {
  const [pull] = useState(() => new Animated.Value(0));
  const [pullDragging, setPullDragging] = useState(false);
  const scrollTop = useRef(0);
  const isSwipingRow = useRef(false);

  const [gestures] = useState(() => {
    /** The finger's place when the list reached its top. */
    let from: number | null = null;
    const nativeScroll = Gesture.Native();
    const pan = Gesture.Pan()
      .runOnJS(true)
      .activeOffsetY([-START, START])
      .failOffsetX([-START, START])
      .simultaneousWithExternalGesture(nativeScroll)
      .onUpdate(({ translationY }) => {
        if (isSwipingRow.current || scrollTop.current > 0) return;
        from ??= translationY;
        const distance = Math.max(0, translationY - from);
        pull.setValue((FARTHEST * distance) / (distance + 2 * FARTHEST));
        setPullDragging(distance > 0);
      })
      .onFinalize(() => {
        from = null;
        setPullDragging(false);
        Animated.spring(pull, {
          toValue: 0,
          bounciness: 0,
          speed: 16,
          useNativeDriver: NATIVE_DRIVER,
        }).start();
      });
    return { nativeScroll, pan };
  });

  return {
    ...gestures,
    pull,
    pullDragging,
    onScroll({ nativeEvent }: NativeSyntheticEvent<NativeScrollEvent>): void {
      scrollTop.current = nativeEvent.contentOffset.y;
    },
    setHorizontalSwipeActive(active: boolean): void {
      isSwipingRow.current = active;
    },
  };
}

export function PullBounceList({
  pull,
  pan,
  nativeScroll,
  children,
}: Bounce & { children: ReactElement }) {
  if (!HAS_CONVERSATION_PULL_BOUNCE || !pan || !nativeScroll) return children;
  return (
    <GestureHandlerRootView style={styles.fill}>
      <GestureDetector gesture={pan}>
        <Animated.View style={[styles.fill, { transform: [{ translateY: pull }] }]}>
          <GestureDetector gesture={nativeScroll}>{children}</GestureDetector>
        </Animated.View>
      </GestureDetector>
    </GestureHandlerRootView>
  );
}

const styles = StyleSheet.create({ fill: { flex: 1 } });
