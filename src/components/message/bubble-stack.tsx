import type { ReactNode } from 'react';
import { StyleSheet } from 'react-native';
import { MenuArea } from '@/platform/views/menu-area';

interface Props {
  mine: boolean;
  maxWidth: number;
  /** File bubbles may take the whole width of the row. */
  file?: boolean;
  /** Opens the same menu as a long press on the bubble. */
  onMenu?: () => void;
  /** A press on the bubble has a purpose of its own, so Enter doesn't open the menu. */
  isPressable?: boolean;
  children: ReactNode;
}

/** A message's bubble with everything that belongs below it. */
export const BubbleStack = ({ mine, maxWidth, file = false, children, ...menu }: Props) => (
  <MenuArea
    {...menu}
    style={[styles.stack, { maxWidth: file ? '100%' : maxWidth }, mine && styles.mine]}
  >
    {children}
  </MenuArea>
);

const styles = StyleSheet.create({
  stack: { alignItems: 'flex-start', flexShrink: 1 },
  mine: { alignItems: 'flex-end' },
});
