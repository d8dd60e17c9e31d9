import { useRef, useState } from 'react';
import {
  type GestureResponderEvent,
  type StyleProp,
  StyleSheet,
  View,
  type ViewStyle,
} from 'react-native';
import { IconIndexBubbleTail24 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { INDEX_LETTERS } from '@/lib/name-initial';
import { hs } from '@/theme/layout';
import { C, FontFamily } from '@/theme/tokens';
import {
  BUBBLE_D,
  BUBBLE_FONT,
  BUBBLE_GAP,
  BUBBLE_TAIL_OVERLAP,
  BUBBLE_TAIL_W,
  bubbleTopForIndex,
  DOT,
  dotTopForIndex,
  indexFromGestureY,
  LETTER_GAP,
  LETTER_H,
  LETTER_W,
  TRACK_W,
} from './alpha-index-geometry';

const GAP = hs(LETTER_GAP);
const BUBBLE_COLOR = '#CBD2DD';

interface Props {
  /** The letters for which the list has a section. */
  available: ReadonlySet<string> | readonly string[];
  /**
   * The letter to highlight while no finger is on the bar. By default it is the last one that was
   * chosen.
   */
  currentLetter?: string;
  onJump: (letter: string) => void;
  /** Has to set the top and bottom of the bar. */
  style?: StyleProp<ViewStyle>;
}

/**
 * The index letters at the right edge of a list of people. Touching a letter scrolls to its
 * section.
 */
export function AlphaIndexBar({ available, currentLetter, onJump, style }: Props) {
  const [touched, setTouched] = useState<string | null>(null);
  const [jumped, setJumped] = useState<string | null>(null);
  const height = useRef(0);
  // The letter under the finger. It is in a ref, because touches can come faster than renderings.
  const underFinger = useRef<string | null>(null);

  const present = new Set<string>(available);
  const letters = INDEX_LETTERS.filter((letter) => present.has(letter));
  if (letters.length === 0) return null;

  function jump({ nativeEvent }: GestureResponderEvent): void {
    if (height.current === 0) return;
    const index = indexFromGestureY(
      nativeEvent.locationY,
      height.current,
      letters.length,
      LETTER_H,
      GAP,
    );
    const letter = letters[index];
    if (!letter || letter === underFinger.current) return;
    underFinger.current = letter;
    setTouched(letter);
    setJumped(letter);
    onJump(letter);
  }

  function release(): void {
    underFinger.current = null;
    setTouched(null);
  }

  const marked = touched ?? currentLetter ?? jumped;
  return (
    <View
      onLayout={({ nativeEvent: { layout } }) => {
        height.current = layout.height;
      }}
      onMoveShouldSetResponder={() => true}
      onResponderGrant={jump}
      onResponderMove={jump}
      onResponderRelease={release}
      onResponderTerminate={release}
      onResponderTerminationRequest={() => false}
      onStartShouldSetResponder={() => true}
      style={[styles.bar, style]}
    >
      <View style={styles.letters}>
        {letters.map((letter) => (
          <View key={letter} style={styles.slot}>
            {letter === marked && <View style={styles.dot} />}
            <AppText raw style={[styles.letter, letter === marked && styles.markedLetter]}>
              {letter}
            </AppText>
            {letter === touched && <Bubble letter={letter} />}
          </View>
        ))}
      </View>
    </View>
  );
}

/** Shows the letter under the finger enlarged, at the same height. */
function Bubble({ letter }: { letter: string }) {
  return (
    <View style={styles.bubble}>
      <View style={styles.circle}>
        <AppText raw style={styles.bubbleLetter}>
          {letter}
        </AppText>
      </View>
      <View style={styles.tail}>
        <IconIndexBubbleTail24 width={hs(BUBBLE_TAIL_W)} color={BUBBLE_COLOR} />
      </View>
    </View>
  );
}

const styles = StyleSheet.create({
  bar: {
    alignItems: 'center',
    justifyContent: 'center',
    position: 'absolute',
    right: 0,
    userSelect: 'none',
    width: hs(TRACK_W),
  },
  letters: { gap: GAP, pointerEvents: 'none', width: hs(LETTER_W) },
  slot: { alignItems: 'center', height: LETTER_H, justifyContent: 'center' },
  letter: {
    color: C.inkAccent,
    fontFamily: FontFamily.medium,
    fontSize: 11,
    includeFontPadding: false,
    lineHeight: 10,
    // An iPhone leaves out a letter whose line is higher than its room, as that of the marked one is.
    // So letters may also use the gaps between the slots.
    marginVertical: -LETTER_GAP / 2,
    textAlign: 'center',
  },
  markedLetter: { color: C.white, lineHeight: 13.2 },
  dot: {
    backgroundColor: C.inkAccent,
    borderRadius: hs(DOT) / 2,
    height: hs(DOT),
    left: (hs(LETTER_W) - hs(DOT)) / 2,
    position: 'absolute',
    top: dotTopForIndex(0, LETTER_H, GAP, hs(DOT)),
    width: hs(DOT),
  },
  bubble: {
    alignItems: 'center',
    flexDirection: 'row',
    height: hs(BUBBLE_D),
    position: 'absolute',
    right: (hs(LETTER_W) + hs(TRACK_W)) / 2 + hs(BUBBLE_GAP),
    top: bubbleTopForIndex(0, LETTER_H, GAP, hs(BUBBLE_D)),
  },
  circle: {
    alignItems: 'center',
    backgroundColor: BUBBLE_COLOR,
    borderRadius: hs(BUBBLE_D) / 2,
    height: hs(BUBBLE_D),
    justifyContent: 'center',
    width: hs(BUBBLE_D),
  },
  bubbleLetter: {
    color: C.white,
    fontFamily: FontFamily.medium,
    fontSize: hs(BUBBLE_FONT),
    lineHeight: hs(BUBBLE_FONT) * 1.2,
  },
  tail: { marginLeft: -hs(BUBBLE_TAIL_OVERLAP) },
});
