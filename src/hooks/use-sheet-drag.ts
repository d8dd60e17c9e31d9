import { useState } from 'react';
import { Animated, PanResponder, type PanResponderGestureState } from 'react-native';
import { useLasting } from '@/lib/use-lasting';
import { NATIVE_DRIVER } from '@/platform/views/animation';

interface Options {
  /** How far the sheet's lower position is below its upper one. */
  drop: number;
  onClose: () => void;
}

/**
 * Lets the user drag a sheet between two heights. From the lower one, dragging it down closes it.
 */
export function useSheetDrag({ drop, onClose }: Options) {
  const lasting = useLasting({ onClose });
  const [drag] = useState(() => createDrag(drop, lasting.onClose));
  return drag;
}

function createDrag(drop: number, close: () => void) {
  const offset = new Animated.Value(drop);
  let isExpanded = false;
  let isAtTop = true;

  const move = (_: unknown, { dy }: PanResponderGestureState) =>
    offset.setValue(Math.min(drop, Math.max(0, (isExpanded ? 0 : drop) + dy)));

  const stay = () =>
    Animated.spring(offset, {
      toValue: isExpanded ? 0 : drop,
      bounciness: 0,
      speed: 14,
      useNativeDriver: NATIVE_DRIVER,
    }).start();

  const settle = (_: unknown, { dy }: PanResponderGestureState) => {
    if (!isExpanded && dy > drop / 4) return close();
    if (Math.abs(dy) > drop / 4) isExpanded = dy < 0;
    stay();
  };

  const drag = {
    onPanResponderMove: move,
    onPanResponderRelease: settle,
    onPanResponderTerminate: stay,
  };
  return {
    offset,
    expand(): void {
      isExpanded = true;
      stay();
    },
    head: PanResponder.create({
      ...drag,
      onMoveShouldSetPanResponder: (_, { dy }) => Math.abs(dy) > 4,
    }).panHandlers,
    /** Dragging the list moves the sheet only if the list is scrolled to its top. */
    list: PanResponder.create({
      ...drag,
      onMoveShouldSetPanResponderCapture: (_, { dx, dy }) => isAtTop && dy > 6 && dy > Math.abs(dx),
    }).panHandlers,
    onScrolled(y: number): void {
      isAtTop = y <= 0;
    },
  };
}
