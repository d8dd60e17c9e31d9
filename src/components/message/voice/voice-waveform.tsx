import { useEffect, useState } from 'react';
import { Animated, type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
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
      {HEIGHTS.map((height, index) => {
        const style = [styles.bar, { backgroundColor: colorOf(index), height }];
        return playing ? (
          <BeatingBar key={index} {...{ index, style }} />
        ) : (
          <View key={index} style={style} />
        );
      })}
    </View>
  );
}

interface BarProps {
  index: number;
  style: StyleProp<ViewStyle>;
}

/**
 * Only notes that play have these. Animated views take far longer to draw than others, and a chat
 * can have hundreds of bars.
 */
function BeatingBar({ index, style }: BarProps) {
  const [scale] = useState(() => new Animated.Value(1));

  useEffect(() => {
    const to = (toValue: number) =>
      Animated.timing(scale, { toValue, duration: BEAT_MS, useNativeDriver: NATIVE_DRIVER });
    const beat = [Animated.delay((index % 6) * 90), to(LOW), to(1)];
    const pulse = Animated.loop(Animated.sequence(beat));
    pulse.start();
    return () => pulse.stop();
  }, [index, scale]);

  return <Animated.View style={[style, { transform: [{ scaleY: scale }] }]} />;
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
