import type { StyleProp, TextStyle } from 'react-native';
import { AppText } from '@/components/ui/app-text';
import { splitHighlight } from '@/lib/search/split-highlight';
import { C, FontFamily } from '@/theme/tokens';

/** More than any screen shows in a line: messages can be as long as a book. */
const SHOWN_MAX = 200;

interface Props {
  text: string;
  keyword?: string;
  style?: StyleProp<TextStyle>;
  /** In a font without a bold face, the one that stands out. */
  strongFont?: string;
}

/** One line in which the first place of the keyword stands out. */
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
