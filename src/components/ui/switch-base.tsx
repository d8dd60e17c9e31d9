import { useEffect, useState } from 'react';
import { Animated, type StyleProp, StyleSheet, type ViewStyle } from 'react-native';
import { Pressable } from '@/platform/views/pressable';
import { C } from '@/theme/tokens';

const MOVE_MS = 160;

export interface SwitchProps {
  value: boolean;
  /** Called when the user presses the switch. It moves only once the caller has changed `value`. */
  onValueChange: (value: boolean) => void;
  disabled?: boolean;
  accessibilityLabel?: string;
}

interface Look {
  width: number;
  height: number;
  radius: number;
  thumb: number;
  trackOn: string;
  trackOff: string;
  disabledOpacity: number;
}

interface Props extends SwitchProps {
  look: Look;
  style?: StyleProp<ViewStyle>;
}

/** The behaviour that all switches of the app share. */
export function SwitchBase({ value, onValueChange, disabled, accessibilityLabel, ...rest }: Props) {
  const { width, height, radius, thumb, trackOn, trackOff, disabledOpacity } = rest.look;
  const [progress] = useState(() => new Animated.Value(value ? 1 : 0));

  useEffect(() => {
    Animated.timing(progress, {
      toValue: value ? 1 : 0,
      duration: MOVE_MS,
      useNativeDriver: false,
    }).start();
  }, [progress, value]);

  const between = <T extends string | number>(off: T, on: T) =>
    progress.interpolate({ inputRange: [0, 1], outputRange: [off, on] as string[] | number[] });
  const side = { borderRadius: thumb / 2, height: thumb, width: thumb };
  const translateX = between(INSET, width - thumb - (height - thumb) / 2);
  return (
    <Pressable
      role="switch"
      aria-checked={value}
      aria-label={accessibilityLabel}
      disabled={disabled}
      hitSlop={{ bottom: 9, top: 9 }}
      onPress={() => onValueChange(!value)}
      style={disabled && { opacity: disabledOpacity }}
    >
      <Animated.View
        style={[
          styles.track,
          { backgroundColor: between(trackOff, trackOn), borderRadius: radius, height, width },
          rest.style,
        ]}
      >
        <Animated.View style={[styles.thumb, side, { transform: [{ translateX }] }]} />
      </Animated.View>
    </Pressable>
  );
}

const INSET = 3;

const styles = StyleSheet.create({
  track: { justifyContent: 'center' },
  thumb: { backgroundColor: C.white },
});
