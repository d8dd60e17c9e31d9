import { type ReactNode, useEffect, useState } from 'react';
import { Animated, Easing, StyleSheet } from 'react-native';
import { NATIVE_DRIVER } from '@/platform/views/animation';
import { C } from '@/theme/tokens';

const FADE_MS = 200;

interface Props {
  /** Whether the first frame has been drawn. */
  ready: boolean;
  active: boolean;
  children: ReactNode;
}

/** Fades a video in over its cover. Without this, the screen would flash black in between. */
export function VideoFirstFrameTransition({ ready, active, children }: Props) {
  const [opacity] = useState(() => new Animated.Value(0));

  useEffect(() => {
    if (!ready) opacity.setValue(0);
    if (!ready || !active) return;
    const fade = Animated.timing(opacity, {
      ...{ toValue: 1, duration: FADE_MS, easing: Easing.linear, useNativeDriver: NATIVE_DRIVER },
    });
    fade.start();
    return () => fade.stop();
  }, [ready, active, opacity]);

  const pointerEvents = active && ready ? 'auto' : 'none';
  return (
    <Animated.View style={[styles.layer, { opacity, pointerEvents }]}>{children}</Animated.View>
  );
}

const styles = StyleSheet.create({
  /** The layer is black, because the cover's proportions can differ from the video's. */
  layer: { ...StyleSheet.absoluteFill, backgroundColor: C.black },
});
