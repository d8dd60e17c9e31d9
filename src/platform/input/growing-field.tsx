import type { ReactNode } from 'react';
import {
  type LayoutChangeEvent,
  type NativeSyntheticEvent,
  type StyleProp,
  type TextInputScrollEventData,
  type TextStyle,
  View,
  type ViewStyle,
} from 'react-native';

interface Props {
  /** The text's size and line height, and the field's padding. */
  textStyle: StyleProp<TextStyle>;
  text: string;
  /**
   * The style of the area around the field. A maximum height must be set here and on the field:
   * browsers need the first, phones the second.
   */
  style: StyleProp<ViewStyle>;
  /** A multi-line text field. */
  children: ReactNode;
}

/** Makes a multi-line text field as high as its text. Browsers don't do this by themselves. */
export function GrowingField({ style, children }: Props): ReactNode {
  return <View style={style}>{children}</View>;
}

export type FieldScrollEvent = NativeSyntheticEvent<TextInputScrollEventData>;

/** How far the text of a field is scrolled down. */
export const fieldScrollY = (event: FieldScrollEvent): number => event.nativeEvent.contentOffset.y;

/**
 * Reads a field's height from a layout event. `contentHeight` is missing where the system reports
 * it in another event.
 */
export const fieldHeights = (
  event: LayoutChangeEvent,
): { viewportHeight: number; contentHeight?: number } => ({
  viewportHeight: event.nativeEvent.layout.height,
});

/** Whether a field can show text in several colours, given as its children. */
export const FIELDS_TAKE_TEXTS: boolean = true;
