import { type ReactElement, useState } from 'react';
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
 * How far the finger has to move vertically to start a pull. If it first moves this far sideways,
 * there is no pull.
 */
const START = 8;

interface Bounce {
  pull: Animated.Value;
  pan?: GestureType;
  nativeScroll?: GestureType;
}

/** Lets the list follow a finger that pulls it down from its top, with growing resistance. */
export function useConversationPullBounce() {
  const [pullDragging, setPullDragging] = useState(false);
  const [bounce] = useState(() => createBounce(setPullDragging));
  return { ...bounce, pullDragging };
}

function createBounce(setPullDragging: (isDragging: boolean) => void) {
  const pull = new Animated.Value(0);
  // One object, because the build gives each callback of a gesture its own copies of outer
  // variables: a callback wouldn't see what another one assigns.
  const now = {
    scrollTop: 0,
    isSwipingRow: false,
    /** How far the finger had moved when the list reached its top. */
    from: null as number | null,
  };
  const nativeScroll = Gesture.Native();
  const pan = Gesture.Pan()
    .runOnJS(true)
    .activeOffsetY([-START, START])
    .failOffsetX([-START, START])
    .simultaneousWithExternalGesture(nativeScroll)
    .onUpdate(({ translationY }) => {
      if (now.isSwipingRow || now.scrollTop > 0) return;
      now.from ??= translationY;
      const distance = Math.max(0, translationY - now.from);
      pull.setValue((FARTHEST * distance) / (distance + 2 * FARTHEST));
      setPullDragging(distance > 0);
    })
    .onFinalize(() => {
      now.from = null;
      setPullDragging(false);
      Animated.spring(pull, {
        toValue: 0,
        bounciness: 0,
        speed: 16,
        useNativeDriver: NATIVE_DRIVER,
      }).start();
    });

  return {
    ...{ pull, pan, nativeScroll },
    onScroll({ nativeEvent }: NativeSyntheticEvent<NativeScrollEvent>): void {
      now.scrollTop = nativeEvent.contentOffset.y;
    },
    setHorizontalSwipeActive(active: boolean): void {
      now.isSwipingRow = active;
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
