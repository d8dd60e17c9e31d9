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
  /** Of the field's text: size, line height and padding. */
  textStyle: StyleProp<TextStyle>;
  /** What is written in the field. */
  text: string;
  /** Its largest height belongs here. */
  style: StyleProp<ViewStyle>;
  /** A multi-line text field. */
  children: ReactNode;
}

/** Makes a multi-line text field as high as its text. Fields of browsers don't grow by themselves. */
export function GrowingField({ style, children }: Props): ReactNode {
  return <View style={style}>{children}</View>;
}

export type FieldScrollEvent = NativeSyntheticEvent<TextInputScrollEventData>;

/** How far the text of a field is scrolled down. */
export const fieldScrollY = (event: FieldScrollEvent): number => event.nativeEvent.contentOffset.y;

/** What the layout of a field says of its heights. That of its text may be told separately. */
export const fieldHeights = (
  event: LayoutChangeEvent,
): { viewportHeight: number; contentHeight?: number } => ({
  viewportHeight: event.nativeEvent.layout.height,
});

/** Whether a field can show differently coloured texts, given as its children. */
export const FIELDS_TAKE_TEXTS: boolean = true;
