import { useEffect, useState } from 'react';
import { Animated, Pressable, StyleSheet } from 'react-native';
import { C } from '@/theme/tokens';

const MOVE_MS = 160;

interface Props {
  value: boolean;
  /** Asks for the other state. The switch moves when `value` changes. */
  onValueChange: (value: boolean) => void;
  disabled?: boolean;
  accessibilityLabel?: string;
  trackOn?: string;
  trackOff?: string;
}

export function AppSwitch({
  value,
  onValueChange,
  disabled = false,
  accessibilityLabel,
  trackOn = C.inkAccent,
  trackOff = C.switchOff,
}: Props) {
  const [progress] = useState(() => new Animated.Value(value ? 1 : 0));

  useEffect(() => {
    Animated.timing(progress, {
      toValue: value ? 1 : 0,
      duration: MOVE_MS,
      // The animation thread can't change colours.
      useNativeDriver: false,
    }).start();
  }, [progress, value]);

  const between = <T extends string | number>(off: T, on: T) =>
    progress.interpolate({ inputRange: [0, 1], outputRange: [off, on] as string[] | number[] });
  return (
    <Pressable
      role="switch"
      aria-checked={value}
      aria-label={accessibilityLabel}
      disabled={disabled}
      hitSlop={{ bottom: 9, top: 9 }}
      onPress={() => onValueChange(!value)}
      style={disabled && styles.disabled}
    >
      <Animated.View style={[styles.track, { backgroundColor: between(trackOff, trackOn) }]}>
        <Animated.View style={[styles.thumb, { transform: [{ translateX: between(3, 20) }] }]} />
      </Animated.View>
    </Pressable>
  );
}

const styles = StyleSheet.create({
  disabled: { opacity: 0.4 },
  track: { borderRadius: 13, height: 26, width: 44 },
  thumb: { backgroundColor: C.white, borderRadius: 11, height: 22, marginTop: 2, width: 22 },
});
