import { useEffect, useState } from 'react';
import { Animated, Easing, Pressable, StyleSheet } from 'react-native';
import Svg, { Defs, LinearGradient, Path, Stop } from 'react-native-svg';
import { useT } from '@/i18n/i18n';
import { NATIVE_DRIVER } from '@/platform/views/animation';
import { DESIGN_W } from '@/theme/layout-constants';
import { BAND_DESIGN_H } from './hooks/use-call-band';

/** How many pixels the band's two wavy shapes move to either side. */
const SWING = 16;
const SWING_MS = 1400;

/** Rectangles with a wavy lower edge, as SVG paths for a screen 402 wide. */
const WAVES = [
  {
    id: 'band0',
    swing: SWING,
    gradient: { x1: 57.4286, y1: 9.28753, x2: 72.0658, y2: 99.7957 },
    outline:
      'M0 0H402V61C402 61 380.091 60 353.904 61C338.865 61.5743 292.149 64.6118 257.142 65C232.328 65.2752 190.69 61 174.091 61C134.074 61 113.368 58 88.9924 58C64.6166 58 0 59 0 59L0 0Z',
  },
  {
    id: 'band1',
    swing: -SWING,
    gradient: { x1: 57.4286, y1: 9.42857, x2: 72.502, y2: 101.24 },
    outline:
      'M0 0H402V56C402 56 376.427 66 330.397 66C284.366 66 286.028 58 238.412 58C190.795 58 172.82 63 104.592 63C36.3629 63 0 52 0 52L0 0Z',
  },
] as const;

interface Props {
  width: number;
  height: number;
  onPress: () => void;
}

/**
 * An animated band at the top of the screen, which leads back to a call that isn't connected yet,
 * or to an invitation to a meeting.
 */
export function CallStatusBand({ width, height, onPress }: Props) {
  const t = useT();
  return (
    <Pressable
      role="button"
      aria-label={t('返回通话')}
      onPress={onPress}
      style={[styles.band, { height, width }]}
    >
      {WAVES.map((wave) => (
        <Wave key={wave.id} {...wave} width={width + 2 * SWING} height={height} />
      ))}
    </Pressable>
  );
}

type WaveProps = (typeof WAVES)[number] & { width: number; height: number };

function Wave({ id, swing, gradient, outline, width, height }: WaveProps) {
  const [progress] = useState(() => new Animated.Value(0));

  useEffect(() => {
    const move = (toValue: number) =>
      Animated.timing(progress, {
        toValue,
        duration: SWING_MS,
        easing: Easing.inOut(Easing.sin),
        useNativeDriver: NATIVE_DRIVER,
      });
    const loop = Animated.loop(Animated.sequence([move(1), move(0)]));
    loop.start();
    return () => loop.stop();
  }, [progress]);

  const translateX = progress.interpolate({ inputRange: [0, 1], outputRange: [-swing, swing] });
  return (
    <Animated.View style={[styles.wave, { transform: [{ translateX }] }]}>
      <Svg
        width={width}
        height={height}
        viewBox={`0 0 ${DESIGN_W} ${BAND_DESIGN_H}`}
        preserveAspectRatio="none"
      >
        <Defs>
          <LinearGradient id={id} gradientUnits="userSpaceOnUse" {...gradient}>
            <Stop offset={0} stopColor="#6366F1" />
            <Stop offset={1} stopColor="#8B5CF6" />
          </LinearGradient>
        </Defs>
        <Path d={outline} fill={`url(#${id})`} opacity={0.55} />
      </Svg>
    </Animated.View>
  );
}

const styles = StyleSheet.create({
  band: { left: 0, overflow: 'hidden', position: 'absolute', top: 0 },
  wave: { left: -SWING, pointerEvents: 'none', position: 'absolute', top: 0 },
});
