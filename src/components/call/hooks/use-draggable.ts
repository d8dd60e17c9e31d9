import { useEffectEvent, useState } from 'react';
import { Animated, PanResponder, type PanResponderGestureState, StyleSheet } from 'react-native';
import { NATIVE_DRIVER } from '@/platform/views/animation';

/** A smaller movement is a press. */
const DRAG_FROM = 6;

interface Point {
  x: number;
  y: number;
}

interface Draggable {
  /** Where it first is, from where its style has put it. */
  initial: Point;
  /** Of the spring that brings it to rest. */
  friction: number;
  /** Where it comes to rest when it is let go at a place. */
  rest(at: Point): Point;
}

/** For a small window above a screen, which can be moved out of the way. A press inside still counts. */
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
      // Before the press inside claims it.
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
  // A browser takes the end of the way for a click on what lies under the mouse.
  moving: { pointerEvents: 'box-only' },
});
