import type { ReactNode } from 'react';
import { type StyleProp, View, type ViewStyle } from 'react-native';

export interface MenuAreaProps {
  /** Opens the long-press menu in browsers, after a right click, Enter or the menu key. */
  onMenu?: () => void;
  /** Whether a press on the content does something else, so that Enter must not open the menu. */
  isPressable?: boolean;
  style?: StyleProp<ViewStyle>;
  children: ReactNode;
}

/**
 * Wraps an element that opens a menu on a long press. In browsers a right click, Enter and the
 * keyboard's menu key open it too, because keys can't be pressed long.
 */
export const MenuArea = ({ style, children }: MenuAreaProps): ReactNode => (
  <View style={style}>{children}</View>
);
