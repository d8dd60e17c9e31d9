import type { ReactNode } from 'react';
import { StyleSheet } from 'react-native';
import { MenuArea } from '@/platform/views/menu-area';

interface Props {
  mine: boolean;
  maxWidth: number;
  /** Whether the bubble shows a file. It may then take the whole width of the row. */
  file?: boolean;
  /** Opens the long-press menu in browsers, after a right click, Enter or the menu key. */
  onMenu?: () => void;
  /** Whether a press on the bubble does something else, so that Enter must not open the menu. */
  isPressable?: boolean;
  children: ReactNode;
}

/** A message's bubble, with the author's name above it and the reactions below. */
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
