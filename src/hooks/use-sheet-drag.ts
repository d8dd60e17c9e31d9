import { useEffectEvent, useRef, useState } from 'react';
import { Animated, PanResponder, type PanResponderGestureState } from 'react-native';
import { NATIVE_DRIVER } from '@/platform/views/animation';

interface Options {
  /** How much lower the sheet is before the user pulls it up. */
  drop: number;
  onClose: () => void;
}

/**
 * Lets the user drag a sheet between two heights. From the lower one, dragging it down closes it.
 */
export function useSheetDrag({ drop, onClose }: Options) {
  const [offset] = useState(() => new Animated.Value(drop));
  const isExpanded = useRef(false);
  const isAtTop = useRef(true);
  const close = useEffectEvent(onClose);

  const [{ expand, ...areas }] = useState(() => {
    const move = (_: unknown, { dy }: PanResponderGestureState) =>
      offset.setValue(Math.min(drop, Math.max(0, (isExpanded.current ? 0 : drop) + dy)));

    const settle = (_: unknown, { dy }: PanResponderGestureState) => {
      if (!isExpanded.current && dy > drop / 4) return close();
      if (Math.abs(dy) > drop / 4) isExpanded.current = dy < 0;
      stay();
    };

    const stay = () =>
      Animated.spring(offset, {
        toValue: isExpanded.current ? 0 : drop,
        bounciness: 0,
        speed: 14,
        useNativeDriver: NATIVE_DRIVER,
      }).start();

    const drag = {
      onPanResponderMove: move,
      onPanResponderRelease: settle,
      onPanResponderTerminate: stay,
    };
    return {
      expand(): void {
        isExpanded.current = true;
        stay();
      },
      head: PanResponder.create({
        ...drag,
        onMoveShouldSetPanResponder: (_, { dy }) => Math.abs(dy) > 4,
      }).panHandlers,
      /** Dragging the list moves the sheet only if the list is scrolled to its top. */
      list: PanResponder.create({
        ...drag,
        onMoveShouldSetPanResponderCapture: (_, { dx, dy }) =>
          isAtTop.current && dy > 6 && dy > Math.abs(dx),
      }).panHandlers,
    };
  });

  return {
    ...{ ...areas, offset, expand },
    onScrolled(y: number): void {
      isAtTop.current = y <= 0;
    },
  };
}
