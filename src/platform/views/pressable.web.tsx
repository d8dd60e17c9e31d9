import { type Insets, Pressable as PressableBase, StyleSheet, View } from 'react-native';
import type * as Phones from './pressable';

/**
 * React Native ignores `hitSlop` in browsers. Here an invisible child enlarges the area that can be
 * pressed.
 */
export const Pressable: typeof Phones.Pressable = ({ hitSlop, children, ...props }) => (
  <PressableBase {...props}>
    {(state) => (
      <>
        {hitSlop != null && <View style={[styles.margin, outside(hitSlop)]} />}
        {typeof children === 'function' ? children(state) : children}
      </>
    )}
  </PressableBase>
);

function outside(slop: Insets | number): Insets {
  const {
    top = 0,
    right = 0,
    bottom = 0,
    left = 0,
  } = typeof slop === 'number' ? { top: slop, right: slop, bottom: slop, left: slop } : slop;
  return { top: -top, right: -right, bottom: -bottom, left: -left };
}

const styles = StyleSheet.create({ margin: { position: 'absolute' } });
