import type { ReactNode } from 'react';
import { type StyleProp, View, type ViewStyle } from 'react-native';

export interface MenuAreaProps {
  /** The same as a long press. */
  onMenu?: () => void;
  /** Pressing does something else, and so does Enter. */
  isPressable?: boolean;
  style?: StyleProp<ViewStyle>;
  children: ReactNode;
}

/**
 * Around what a long press opens a menu for. In the browser a right click, Enter and the keyboard's
 * menu key open it too: no key can be pressed long there.
 */
export const MenuArea = ({ style, children }: MenuAreaProps): ReactNode => (
  <View style={style}>{children}</View>
);
