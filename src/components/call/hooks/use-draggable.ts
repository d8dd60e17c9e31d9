import { useEffectEvent, useState } from 'react';
import { Animated, PanResponder, type PanResponderGestureState, StyleSheet } from 'react-native';
import { NATIVE_DRIVER } from '@/platform/views/animation';

/** In pixels. A smaller movement counts as a press. */
const DRAG_FROM = 6;

interface Point {
  x: number;
  y: number;
}

interface Draggable {
  /** Where the window starts, as an offset from the place that its style gives it. */
  initial: Point;
  /** The friction of the spring that moves the window to its resting place. */
  friction: number;
  /** Where the window comes to rest if the user lets it go at `at`. */
  rest(at: Point): Point;
}

/**
 * Makes a small window draggable, so that the user can move it out of the way. Buttons inside it
 * still work.
 */
export function useDraggable({ initial, friction, rest }: Draggable) {
  const [position] = useState(() => new Animated.ValueXY(initial));
  const [isMoving, setMoving] = useState(false);

  const settle = useEffectEvent(() => {
    setMoving(false);
    position.flattenOffset();
    position.stopAnimation((at) => {
      const spring = { toValue: rest(at), friction, useNativeDriver: NATIVE_DRIVER };
      Animated.spring(position, spring).start();
    });
  });
  const [handlers] = useState(() => {
    const isDrag = (_: unknown, { dx, dy }: PanResponderGestureState) =>
      Math.max(Math.abs(dx), Math.abs(dy)) >= DRAG_FROM;
    return PanResponder.create({
      onMoveShouldSetPanResponder: isDrag,
      // A drag that begins on a button inside the window takes the touch from that button.
      onMoveShouldSetPanResponderCapture: isDrag,
      onPanResponderGrant() {
        setMoving(true);
        position.extractOffset();
      },
      onPanResponderMove: (_, { dx, dy }) => position.setValue({ x: dx, y: dy }),
      onPanResponderRelease: () => settle(),
      onPanResponderTerminate: () => settle(),
    }).panHandlers;
  });

  const transform = position.getTranslateTransform();
  return { handlers, style: [{ transform }, isMoving && styles.moving] };
}

const styles = StyleSheet.create({
  // When a drag ends, browsers send a click to the element under the mouse. The window's buttons
  // must not get it.
  moving: { pointerEvents: 'box-only' },
});
