import type { StyleProp, TextStyle } from 'react-native';
import { AppText } from '@/components/ui/app-text';
import { MiddleCutText } from '@/components/ui/middle-cut-text';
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
  /**
   * Whether the text is the name of a file. Such names often differ only at their ends, so long
   * ones are cut in the middle.
   */
  isFile?: boolean;
  style?: StyleProp<TextStyle>;
  /** A font that stands out, for texts whose own font has no bold face. */
  strongFont?: string;
}

/** One line of text with the first occurrence of the keyword highlighted. */
export function HighlightedText({
  text,
  keyword = '',
  isFile = false,
  style,
  strongFont = FontFamily.bold,
}: Props) {
  function render(part: string) {
    const split = splitHighlight(part, keyword);
    if (!split) return part;
    return (
      <>
        {split.before}
        <AppText raw style={{ color: C.inkAccent, fontFamily: strongFont }}>
          {split.match}
        </AppText>
        {split.after}
      </>
    );
  }

  if (isFile) {
    const word = splitHighlight(text, keyword)?.match ?? '';
    return (
      <MiddleCutText key={keyword} style={style} highlight={{ word, font: strongFont, render }}>
        {text}
      </MiddleCutText>
    );
  }
  return (
    <AppText raw numberOfLines={1} style={style}>
      {render(text.slice(0, SHOWN_MAX).replace(/\s+/g, ' '))}
    </AppText>
  );
}
