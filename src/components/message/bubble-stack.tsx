import type { ReactNode } from 'react';
import { StyleSheet } from 'react-native';
import { MenuArea } from '@/platform/views/menu-area';

interface Props {
  mine: boolean;
  maxWidth: number;
  /** Files may take the whole row. */
  file?: boolean;
  /** The same as a long press on the bubble. */
  onMenu?: () => void;
  /** A press does something else. */
  isPressable?: boolean;
  children: ReactNode;
}

/** A bubble and what belongs below it. */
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
