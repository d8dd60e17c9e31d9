import { useEffect, useState } from 'react';
import { Animated, StyleSheet, View } from 'react-native';
import { NATIVE_DRIVER } from '@/platform/views/animation';
import { C } from '@/theme/tokens';

/** Heights of the bars, which are the same for every voice note. */
const HEIGHTS = [6, 11, 16, 9, 14, 20, 12, 8, 15, 10, 18, 7, 13, 9, 5, 12, 8];
const LOW = 0.35;
const BEAT_MS = 320;

interface Props {
  /** Share of the note that has been played, from 0 to 1. */
  heard: number;
  playing: boolean;
  failed: boolean;
}

export function VoiceWaveform({ heard, playing, failed }: Props) {
  function colorOf(index: number): string {
    if (failed) return 'rgba(239,68,68,0.53)';
    const isHeard = heard > 0 && (index + 0.5) / HEIGHTS.length <= heard;
    return isHeard ? C.inkAccent : C.textTertiary;
  }
  return (
    <View style={styles.strip}>
      {HEIGHTS.map((height, index) => (
        <Bar key={index} color={colorOf(index)} {...{ height, index, playing }} />
      ))}
    </View>
  );
}

interface BarProps {
  index: number;
  height: number;
  color: string;
  playing: boolean;
}

function Bar({ index, height, color, playing }: BarProps) {
  const [scale] = useState(() => new Animated.Value(1));

  useEffect(() => {
    if (!playing) return;
    const to = (toValue: number) =>
      Animated.timing(scale, { toValue, duration: BEAT_MS, useNativeDriver: NATIVE_DRIVER });
    const beat = [Animated.delay((index % 6) * 90), to(LOW), to(1)];
    const pulse = Animated.loop(Animated.sequence(beat));
    pulse.start();
    return () => {
      pulse.stop();
      scale.setValue(1);
    };
  }, [playing, index, scale]);

  const look = { backgroundColor: color, height, transform: [{ scaleY: scale }] };
  return <Animated.View style={[styles.bar, look]} />;
}

const styles = StyleSheet.create({
  strip: {
    alignItems: 'center',
    flexDirection: 'row',
    height: 22,
    justifyContent: 'space-between',
  },
  bar: { borderRadius: 1.25, width: 2.5 },
});
