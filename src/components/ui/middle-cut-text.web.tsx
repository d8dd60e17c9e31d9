import { StyleSheet, View } from 'react-native';
import { splitGraphemes } from '@/lib/graphemes';
import { AppText } from './app-text';
import type * as Phones from './middle-cut-text';

const END_LENGTH = 8;

/**
 * Browsers can shorten a line only at its end, so the last characters are drawn as a text of their
 * own.
 */
export const MiddleCutText: typeof Phones.MiddleCutText = ({ children, style }) => {
  const characters = [...splitGraphemes(children)];
  const end = characters.splice(-END_LENGTH).join('');
  return (
    <View style={styles.line}>
      <AppText raw numberOfLines={1} style={[style, styles.start]}>
        {withSpaces(characters.join(''))}
      </AppText>
      <AppText raw numberOfLines={1} style={[style, styles.end]}>
        {withSpaces(end)}
      </AppText>
    </View>
  );
};

/** Replaces spaces at both ends by non-breaking ones, because browsers drop common spaces there. */
const withSpaces = (text: string): string => text.replace(/^ | $/g, '\u00a0');

const styles = StyleSheet.create({
  line: { flexDirection: 'row', flexShrink: 1, minWidth: 0 },
  start: { flexShrink: 1, minWidth: 0 },
  end: { flexShrink: 0, maxWidth: '100%' },
});
