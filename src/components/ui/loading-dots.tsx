import { useEffect, useState } from 'react';
import { Animated, Easing, type StyleProp, StyleSheet, type TextStyle, View } from 'react-native';
import { useT } from '@/i18n/i18n';
import { NATIVE_DRIVER } from '@/platform/views/animation';
import { AppText } from './app-text';

const CYCLE_MS = 1200;

interface Props {
  text: string;
  style?: StyleProp<TextStyle>;
  numberOfLines?: number;
}

/** Splits off the dots at the end of a text such as "Loading…", if there are any. */
export function splitTrailingDots(text: string): { head: string; dots: boolean } {
  const head = text.replace(/(?:\.+|…+)$/, '');
  return { head, dots: head !== text };
}

/** A text whose final dots pulse one after another. */
export function LoadingDots({ text, style, numberOfLines }: Props) {
  // The text is translated before it is split, because its translation is found by the whole text.
  const { head, dots } = splitTrailingDots(useT()(text));
  const title = (
    <AppText numberOfLines={numberOfLines} style={[style, dots && styles.head]}>
      {head}
    </AppText>
  );
  if (!dots) return title;
  return (
    <View style={styles.row}>
      {title}
      <PulsingDots style={style} numberOfLines={numberOfLines} />
    </View>
  );
}

function PulsingDots(props: Omit<Props, 'text'>) {
  const [progress] = useState(() => new Animated.Value(0));

  useEffect(() => {
    const loop = Animated.loop(
      Animated.timing(progress, {
        toValue: 3,
        duration: CYCLE_MS,
        easing: Easing.linear,
        useNativeDriver: NATIVE_DRIVER,
      }),
    );
    loop.start();
    return () => loop.stop();
  }, [progress]);

  return [0, 1, 2].map((dot) => {
    const inputRange = [0, 1, 2, 3];
    const outputRange = inputRange.map((time) => (time % 3 === dot ? 1 : 0.3));
    return (
      <Animated.View
        key={dot}
        style={{ opacity: progress.interpolate({ inputRange, outputRange }) }}
      >
        <AppText {...props}>.</AppText>
      </Animated.View>
    );
  });
}

const styles = StyleSheet.create({
  row: { alignItems: 'baseline', flexDirection: 'row' },
  head: { flexShrink: 1 },
});
