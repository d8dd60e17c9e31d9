import type { ReactNode } from 'react';
import type { StyleProp, TextStyle } from 'react-native';
import { AppText } from './app-text';

interface Props {
  children: string;
  style?: StyleProp<TextStyle>;
  /** Draws a word of the text in a way that stands out. In browsers, it stays in sight if there is room. */
  highlight?: {
    word: string;
    /** The font of that word. It must not be narrower than the font of the text. */
    font: string;
    /** Draws the text, or the part of it that a browser shows. */
    render: (part: string) => ReactNode;
  };
}

/**
 * One line of text that is shortened in its middle, for texts such as file names that differ at
 * their ends.
 */
export const MiddleCutText = ({ children, style, highlight }: Props) => (
  <AppText raw ellipsizeMode="middle" numberOfLines={1} style={style}>
    {highlight?.render(children) ?? children}
  </AppText>
);
