import { type ReactNode, useEffect } from 'react';
import { StyleSheet, View } from 'react-native';
import { Gesture, GestureDetector, GestureHandlerRootView } from 'react-native-gesture-handler';
import Animated, { useAnimatedStyle, useSharedValue, withSpring } from 'react-native-reanimated';
import { scheduleOnRN } from 'react-native-worklets';
import { clampImageOffset, ZOOM_AT_REST, zoomImageAtFocal } from '@/lib/image-zoom';

interface Size {
  width: number;
  height: number;
}

export interface ZoomAreaProps {
  viewport: Size;
  /**
   * The content's own size. It is fitted into the viewport. While the size isn't known it is 0, and
   * the content can't be zoomed.
   */
  content: Size;
  /** When this becomes `false`, the zoom is reset. */
  active: boolean;
  zoomed: boolean;
  /** Called with `true` as soon as two fingers begin to zoom. */
  onZoomChange: (zoomed: boolean) => void;
  /**
   * Called when fingers begin or stop moving or zooming the content. In browsers only for zooming.
   */
  onGesture?: (isMoving: boolean) => void;
  children: ReactNode;
}

const FILL = { flex: 1 };

/**
 * Has to wrap the content of a modal window that contains a `ZoomArea`. Otherwise Android detects
 * no gestures there.
 */
export const ZoomWindow = ({ children }: { children: ReactNode }) => (
  <GestureHandlerRootView style={FILL}>{children}</GestureHandlerRootView>
);

const ignore = () => {};

/**
 * Two fingers zoom the content, and one finger moves it while it is zoomed. In browsers the mouse
 * works, too.
 */
export function ZoomArea(props: ZoomAreaProps): ReactNode {
  const { viewport, content, active, zoomed, onZoomChange, onGesture = ignore, children } = props;
  const scale = useSharedValue(1);
  const offset = useSharedValue({ x: 0, y: 0 });
  const pinchStart = useSharedValue({ scale: 1, offset: { x: 0, y: 0 }, focal: { x: 0, y: 0 } });
  const panStart = useSharedValue({ x: 0, y: 0 });

  useEffect(() => {
    if (active) return;
    scale.set(1);
    offset.set({ x: 0, y: 0 });
  }, [active, scale, offset]);

  const { width, height } = viewport;
  const pinch = Gesture.Pinch()
    .enabled(active && content.width > 0)
    .onStart(({ focalX, focalY }) => {
      const focal = { x: focalX - width / 2, y: focalY - height / 2 };
      pinchStart.set({ scale: scale.get(), offset: offset.get(), focal });
      scheduleOnRN(onZoomChange, true);
      scheduleOnRN(onGesture, true);
    })
    .onUpdate((event) => {
      const start = pinchStart.get();
      const focal = { x: event.focalX - width / 2, y: event.focalY - height / 2 };
      const next = zoomImageAtFocal(start, start.scale * event.scale, focal, viewport, content);
      scale.set(next.scale);
      offset.set(next.offset);
    })
    .onEnd(() => {
      const isAtRest = scale.get() <= ZOOM_AT_REST;
      if (isAtRest) {
        scale.set(withSpring(1));
        offset.set(withSpring({ x: 0, y: 0 }));
      }
      scheduleOnRN(onZoomChange, !isAtRest);
    })
    .onFinalize(() => scheduleOnRN(onGesture, false));
  const pan = Gesture.Pan()
    .enabled(active && zoomed)
    .maxPointers(1)
    .onStart(() => {
      panStart.set(offset.get());
      scheduleOnRN(onGesture, true);
    })
    .onUpdate(({ translationX, translationY }) => {
      const { x, y } = panStart.get();
      const target = { x: x + translationX, y: y + translationY };
      offset.set(clampImageOffset(target, scale.get(), viewport, content));
    })
    .onFinalize(() => scheduleOnRN(onGesture, false));

  const moved = useAnimatedStyle(() => {
    const { x, y } = offset.get();
    return { transform: [{ translateX: x }, { translateY: y }, { scale: scale.get() }] };
  });
  return (
    // Gestures are detected on this view, which doesn't move, so that distances stay right.
    <GestureDetector gesture={Gesture.Simultaneous(pinch, pan)}>
      <View collapsable={false} style={viewport}>
        <Animated.View style={[StyleSheet.absoluteFill, moved]}>{children}</Animated.View>
      </View>
    </GestureDetector>
  );
}
