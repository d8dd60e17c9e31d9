import { type ReactNode, useLayoutEffect } from 'react';
import { StyleSheet } from 'react-native';
import Animated, { useAnimatedStyle, useSharedValue } from 'react-native-reanimated';
import {
  CARD_MARGIN,
  passwordDialogLayout,
  passwordDialogMotionHeight,
} from '@/components/file-preview/password-dialog-layout';
import { useKeyboardFrames } from '@/platform/input/keyboard-area';

export interface PasswordViewportProps {
  width: number;
  /** The current height of the preview's panel. `fullHeight` is its height without a keyboard. */
  height: number;
  fullHeight: number;
  keyboardHeight: number;
  bottomInset: number;
  /** Whether the preview is sliding out. The password card then no longer follows the keyboard. */
  closing: boolean;
  children: ReactNode;
}

/** Keeps the password card centred above the keyboard, also while the keyboard moves. */
export function PasswordViewport({ closing, children, ...room }: PasswordViewportProps) {
  const { fullHeight, bottomInset } = room;
  const { availableHeight, cardWidth, maxCardHeight } = passwordDialogLayout(room);
  const moving = useSharedValue<{ height: number; progress: number } | null>(null);
  const isFrozen = useSharedValue(closing);

  useLayoutEffect(() => {
    isFrozen.set(closing);
  }, [closing, isFrozen]);

  useKeyboardFrames(({ height, progress }) => {
    'worklet';
    if (!isFrozen.get()) moving.set({ height, progress });
  });

  const heightNow = () => {
    'worklet';
    const frame = moving.get();
    return frame
      ? passwordDialogMotionHeight({ fullHeight, bottomInset }, frame.height, frame.progress)
      : availableHeight;
  };
  const viewport = useAnimatedStyle(() => ({ height: heightNow() }));
  const slot = useAnimatedStyle(() => ({
    maxHeight: moving.get() ? Math.max(0, heightNow() - 2 * CARD_MARGIN) : maxCardHeight,
  }));

  return (
    <Animated.View style={[styles.viewport, viewport]}>
      <Animated.View style={[{ width: cardWidth }, slot]}>{children}</Animated.View>
    </Animated.View>
  );
}

const styles = StyleSheet.create({
  viewport: { alignItems: 'center', justifyContent: 'center', padding: CARD_MARGIN },
});
