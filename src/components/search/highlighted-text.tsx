import type { StyleProp, TextStyle } from 'react-native';
import { AppText } from '@/components/ui/app-text';
import { splitHighlight } from '@/lib/search/split-highlight';
import { C, FontFamily } from '@/theme/tokens';

/**
 * The longest text that is drawn, in UTF-16 units. No screen shows more in one line, and messages
 * can be very long.
 */
const SHOWN_MAX = 200;

interface Props {
  text: string;
  keyword?: string;
  style?: StyleProp<TextStyle>;
  /** A font that stands out, for texts whose own font has no bold face. */
  strongFont?: string;
}

/** One line of text with the first occurrence of the keyword highlighted. */
export function HighlightedText({
  text,
  keyword = '',
  style,
  strongFont = FontFamily.bold,
}: Props) {
  const line = text.slice(0, SHOWN_MAX).replace(/\s+/g, ' ');
  const split = splitHighlight(line, keyword);
  return (
    <AppText raw numberOfLines={1} style={style}>
      {split ? split.before : line}
      {split && (
        <AppText raw style={{ color: C.inkAccent, fontFamily: strongFont }}>
          {split.match}
        </AppText>
      )}
      {split?.after}
    </AppText>
  );
}
