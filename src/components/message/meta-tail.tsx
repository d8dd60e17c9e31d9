import type { ReactNode } from 'react';
import { Platform, type StyleProp, StyleSheet, Text, type TextStyle, View } from 'react-native';
import { AppText } from '@/components/ui/app-text';
import { GROUP_BUBBLE_GAP, META_GAP, META_SIZE } from '@/theme/bubble-metrics';

export const EM_SPACE = '\u2003';
export const NBSP = '\u00A0';
/** Widths of `EM_SPACE` and `NBSP`, as multiples of the font size. */
export const EM_SPACE_EM = 1;
export const NBSP_EM = 0.224;

/** Distance between a message's text and its meta line (time and ticks). */
export const TAIL_GAP = GROUP_BUBBLE_GAP;
export const GHOST_COLOR = 'rgba(255,255,255,0)';

/** A piece of invisible text that keeps room for the time and ticks at the end of a message. */
export interface GhostPiece {
  text: string;
  /** Font size in points. */
  size: number;
}

/**
 * Returns invisible text that keeps room in a message's corner: for `text`, usually the time, at
 * font size `size`, and for ticks that are `reserve` points wide.
 */
export function metaTailGhost(text: string, reserve: number, size = META_SIZE): GhostPiece[] {
  const ghost = [
    { text: EM_SPACE, size: TAIL_GAP / EM_SPACE_EM },
    { text, size },
  ];
  if (reserve <= 0) return ghost;
  const width = reserve + META_GAP;
  const count = Math.ceil(width / (NBSP_EM * size));
  return [...ghost, { text: NBSP.repeat(count), size: width / (NBSP_EM * count) }];
}

interface Props {
  /** The pieces of the message's text. */
  children: ReactNode;
  textStyle: StyleProp<TextStyle>;
  ghost: readonly GhostPiece[];
  /** Time, ticks and similar marks. */
  meta: ReactNode;
  a11yLabel: string;
}

/**
 * A message's text with time and ticks (`meta`) in the bottom right corner. They share the text's
 * last line if there is room.
 */
export function MetaTail({ children, textStyle, ghost, meta, a11yLabel }: Props) {
  return (
    <View>
      <AppText raw aria-label={a11yLabel} style={textStyle} textBreakStrategy="simple">
        {children}
        {ghost.length > 0 && <Text style={styles.notCopied}>{beforeGhost(a11yLabel)}</Text>}
        {ghost.map(({ text, size }) => (
          <Text aria-hidden key={text} style={[styles.ghost, { fontSize: size }]}>
            {text}
          </Text>
        ))}
      </AppText>
      <View style={styles.meta}>{meta}</View>
    </View>
  );
}

const RIGHT_TO_LEFT =
  /[\u0590-\u08FF\u200F\uFB1D-\uFDFF\uFE70-\uFEFF\u{10800}-\u{10FFF}\u{1E800}-\u{1EFFF}]/u;

const LEFT_TO_RIGHT_MARK = '\u200E';

/**
 * Returns what must stand between a text and the room for its time and ticks. Right-to-left lines
 * begin at the right edge, where time and ticks are drawn, so these need a line of their own.
 */
function beforeGhost(text: string): string {
  if (!RIGHT_TO_LEFT.test(text)) return '';
  // The writing direction follows the first letter or direction mark: in browsers that of the whole
  // text, on phones that of the last paragraph.
  const paragraphs = [text, text.slice(text.lastIndexOf('\n') + 1)];
  const [first, last] = paragraphs.map((part) => /[\p{L}\u200E\u200F]/u.exec(part)?.[0] ?? '');
  return RIGHT_TO_LEFT.test(`${first}${last}`) ? '\n' : LEFT_TO_RIGHT_MARK;
}

const styles = StyleSheet.create({
  notCopied: { userSelect: 'none' },
  ghost: {
    color: GHOST_COLOR,
    userSelect: 'none',
    // Otherwise browsers would make the line higher, because this text has another size than the
    // message.
    ...Platform.select({ web: { lineHeight: 0 } }),
  },
  meta: {
    alignItems: 'center',
    bottom: 0,
    flexDirection: 'row',
    gap: META_GAP,
    pointerEvents: 'none',
    position: 'absolute',
    right: 0,
    userSelect: 'none',
  },
});
