import { type ReactNode, useEffect, useState } from 'react';
import { Animated, Easing, type StyleProp, type ViewStyle } from 'react-native';
import { NATIVE_DRIVER } from '@/platform/views/animation';

interface Props {
  size: number;
  /** Time of one turn, in milliseconds. */
  period: number;
  style?: StyleProp<ViewStyle>;
  children: ReactNode;
}

/** Turns its content clockwise as long as it is mounted. */
export function TurningBox({ size, period, style, children }: Props) {
  const [turn] = useState(() => new Animated.Value(0));

  useEffect(() => {
    const loop = Animated.loop(
      Animated.timing(turn, {
        toValue: 1,
        duration: period,
        easing: Easing.linear,
        useNativeDriver: NATIVE_DRIVER,
      }),
    );
    loop.start();
    return () => loop.stop();
  }, [period, turn]);

  const rotate = turn.interpolate({ inputRange: [0, 1], outputRange: ['0deg', '360deg'] });
  return (
    <Animated.View style={[{ height: size, transform: [{ rotate }], width: size }, style]}>
      {children}
    </Animated.View>
  );
}
