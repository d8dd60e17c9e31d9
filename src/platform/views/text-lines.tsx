import type { ReactNode } from 'react';
import { Text, type TextProps } from 'react-native';

export interface CountedTextProps extends TextProps {
  /** Called with the number of lines after each layout. */
  onLines: (count: number) => void;
}

/** A text that reports its number of lines. Its style needs a `lineHeight`. */
export function CountedText({ onLines, ...props }: CountedTextProps): ReactNode {
  return <Text {...props} onTextLayout={(event) => onLines(event.nativeEvent.lines.length)} />;
}
