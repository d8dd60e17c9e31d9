import { StyleSheet, Text, View } from 'react-native';
import type * as Phones from './growing-field';

/**
 * The number of characters that are measured, more than any field shows. Measuring all of a long
 * text at each key would be slow.
 */
const COPIED = 2000;

/** An invisible copy of the text determines the height. The field lies on top of it. */
export const GrowingField: typeof Phones.GrowingField = ({ textStyle, text, style, children }) => (
  <View style={[styles.box, style]}>
    <Text aria-hidden style={[textStyle, styles.copy]}>
      {/*
       * A browser shows an empty last line only if something follows the line break, so an
       * invisible character is added.
       */}
      {text.slice(0, COPIED).replace(/\n$/, '\n\u200B')}
    </Text>
    <View style={StyleSheet.absoluteFill}>{children}</View>
  </View>
);

export const fieldScrollY: typeof Phones.fieldScrollY = (event) =>
  (event.currentTarget as unknown as HTMLElement).scrollTop;

/**
 * Returns the text's height as well as the field's. When text is pasted into an empty field, the
 * chat's input bar ignores `onContentSizeChange`, because it comes before `onChangeText`.
 */
export const fieldHeights: typeof Phones.fieldHeights = ({ nativeEvent }) => {
  const { layout, target } = nativeEvent as typeof nativeEvent & { target: HTMLElement };
  return { viewportHeight: layout.height, contentHeight: target.scrollHeight };
};

export const FIELDS_TAKE_TEXTS: typeof Phones.FIELDS_TAKE_TEXTS = false;

const styles = StyleSheet.create({
  box: { overflow: 'hidden' },
  copy: { visibility: 'hidden' } as object,
});
