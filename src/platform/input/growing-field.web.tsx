import { StyleSheet, Text, View } from 'react-native';
import type * as Phones from './growing-field';

/** More than fit into any field. All of a long text would be laid out anew at each key. */
const COPIED = 2000;

/** An invisible copy of the text gives the height; the field lies over it. */
export const GrowingField: typeof Phones.GrowingField = ({ textStyle, text, style, children }) => (
  <View style={[styles.box, style]}>
    <Text aria-hidden style={[textStyle, styles.copy]}>
      {/* Without a character behind it, a line break at the end would make no line. */}
      {text.slice(0, COPIED).replace(/\n$/, '\n\u200B')}
    </Text>
    <View style={StyleSheet.absoluteFill}>{children}</View>
  </View>
);

export const fieldScrollY: typeof Phones.fieldScrollY = (event) =>
  (event.currentTarget as unknown as HTMLElement).scrollTop;

/** A text that is pasted into an empty field makes it grow, but is told to nobody. */
export const fieldHeights: typeof Phones.fieldHeights = ({ nativeEvent }) => {
  const { layout, target } = nativeEvent as typeof nativeEvent & { target: HTMLElement };
  return { viewportHeight: layout.height, contentHeight: target.scrollHeight };
};

export const FIELDS_TAKE_TEXTS: typeof Phones.FIELDS_TAKE_TEXTS = false;

const styles = StyleSheet.create({
  box: { overflow: 'hidden' },
  copy: { visibility: 'hidden' } as object,
});
