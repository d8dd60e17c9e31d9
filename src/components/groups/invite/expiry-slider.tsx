import { useState } from 'react';
import { type GestureResponderEvent, StyleSheet, View } from 'react-native';
import { AppText } from '@/components/ui/app-text';
import { usePageWidth } from '@/hooks/use-page-width';
import { useT } from '@/i18n/i18n';
import { Pressable } from '@/platform/views/pressable';
import { C, R, S, T } from '@/theme/tokens';
import {
  EXPIRY_TICKS,
  expiryDaysToFraction,
  expiryTickLayout,
  fractionToExpiryDays,
  LABEL_GAP,
  LABEL_OVERHANG,
  placeCurrentLabel,
} from './expiry-scale';

const THUMB = 22;
/** Keeps labels that reach beyond the slider's line away from the card's edge. */
const INSET = LABEL_OVERHANG + S.sm;
/** How far a long word at the end of the slider may reach towards the number before it. */
const WORD_OVERHANG = 28;

interface Props {
  /** 0 means that the invite never expires. */
  days: number;
  /** Previews a value while a finger moves along the line. Undefined if the touch was cancelled. */
  onTry: (days: number | undefined) => void;
  onPick: (days: number) => void;
}

/** A slider that sets how long an invite stays valid. */
export function ExpirySlider({ days, onTry, onPick }: Props) {
  const [width, setWidth] = useState(Math.max(0, usePageWidth() - 2 * (S.lg + INSET)));
  const fraction = expiryDaysToFraction(days);
  const daysAt = ({ nativeEvent }: GestureResponderEvent): number =>
    fractionToExpiryDays(nativeEvent.locationX / width);
  const follow = (event: GestureResponderEvent) => onTry(daysAt(event));

  return (
    <View style={styles.slider}>
      <View style={styles.ticks}>
        {EXPIRY_TICKS.map((tick) => (
          <TickLabel
            key={tick.days}
            {...tick}
            line={width}
            isSelected={tick.days === days}
            onPress={() => onPick(tick.days)}
          />
        ))}
      </View>
      <View
        hitSlop={{ bottom: 10, left: 11, right: 11, top: 10 }}
        onLayout={({ nativeEvent }) => setWidth(nativeEvent.layout.width)}
        onMoveShouldSetResponder={() => true}
        onStartShouldSetResponder={() => true}
        onResponderGrant={follow}
        onResponderMove={follow}
        onResponderRelease={(event) => onPick(daysAt(event))}
        onResponderTerminate={() => onTry(undefined)}
        style={styles.track}
      >
        <View style={[styles.line, styles.base]} />
        <View style={[styles.line, { width: fraction * width }]} />
        {EXPIRY_TICKS.map((tick) => (
          <View
            key={tick.days}
            style={[
              styles.dot,
              { left: tick.fraction * width - 4 },
              fraction >= tick.fraction - 0.004 && styles.passed,
            ]}
          />
        ))}
        <View style={[styles.thumb, { left: fraction * width - THUMB / 2 }]} />
      </View>
      <CurrentLabel days={days} line={width} fraction={fraction} />
    </View>
  );
}

interface TickProps {
  days: number;
  fraction: number;
  line: number;
  isSelected: boolean;
  onPress: () => void;
}

function TickLabel({ days, fraction, line, isSelected, onPress }: TickProps) {
  const t = useT();
  const [text, setText] = useState(0);
  const { width, offset } = expiryTickLayout(line, fraction, text);
  return (
    <Pressable
      role="button"
      aria-label={labelOf(days, t)}
      aria-pressed={isSelected}
      hitSlop={S.sm}
      onPress={onPress}
      style={{ width }}
    >
      <AppText
        numberOfLines={1}
        onLayout={({ nativeEvent }) => setText(nativeEvent.layout.width)}
        style={[
          styles.tick,
          isSelected && styles.selected,
          { marginRight: Math.max(0, width - offset - text), maxWidth: width + WORD_OVERHANG },
        ]}
      >
        {days === 0 ? '永久' : `${days}`}
      </AppText>
    </Pressable>
  );
}

function CurrentLabel({ days, line, fraction }: Pick<TickProps, 'days' | 'line' | 'fraction'>) {
  const t = useT();
  const [text, setText] = useState<number>();
  return (
    <AppText
      raw
      aria-live="polite"
      numberOfLines={1}
      onLayout={({ nativeEvent }) => setText(nativeEvent.layout.width)}
      style={[
        styles.current,
        shiftedBy(placeCurrentLabel(line, fraction, text ?? 0)),
        text === undefined && styles.unmeasured,
      ]}
    >
      {labelOf(days, t)}
    </AppText>
  );
}

/**
 * The negative margin keeps the text's full width. Otherwise a long label would be cut, and then
 * measured too short.
 */
const shiftedBy = (offset: number) => ({ marginLeft: offset, marginRight: -offset });

const labelOf = (days: number, t: ReturnType<typeof useT>): string =>
  days === 0 ? t('永久') : t('{days}天', { days });

const styles = StyleSheet.create({
  slider: { paddingHorizontal: INSET, paddingVertical: S.lg },
  ticks: { flexDirection: 'row', gap: LABEL_GAP, marginHorizontal: -LABEL_OVERHANG },
  tick: {
    ...T.caption,
    alignSelf: 'flex-end',
    color: C.textSecondary,
    marginLeft: -WORD_OVERHANG,
  },
  selected: { ...T.captionMedium, color: C.inkAccent },
  /** Touches are measured from the left end of the track, so its children must not catch them. */
  track: {
    cursor: 'pointer',
    height: THUMB,
    justifyContent: 'center',
    marginVertical: S.md,
    userSelect: 'none',
  },
  line: {
    backgroundColor: C.inkAccent,
    borderRadius: R.pill,
    height: 4,
    pointerEvents: 'none',
    position: 'absolute',
  },
  base: { backgroundColor: C.borderStrong, left: 0, right: 0 },
  dot: {
    backgroundColor: C.borderStrong,
    borderRadius: R.pill,
    height: 8,
    pointerEvents: 'none',
    position: 'absolute',
    width: 8,
  },
  passed: { backgroundColor: C.inkAccent },
  thumb: {
    backgroundColor: C.white,
    borderColor: C.inkAccent,
    borderRadius: R.pill,
    borderWidth: 3,
    height: THUMB,
    pointerEvents: 'none',
    position: 'absolute',
    width: THUMB,
  },
  current: { ...T.captionMedium, alignSelf: 'flex-start', color: C.ink },
  unmeasured: { opacity: 0 },
});
