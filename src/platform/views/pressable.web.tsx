import { type Insets, Pressable as PressableBase, StyleSheet, View } from 'react-native';
import type * as Phones from './pressable';

/**
 * React Native ignores `hitSlop` in browsers. Here an invisible child enlarges the area that can be
 * pressed. It lies behind neighbouring elements, so that it never takes presses on another button.
 */
export const Pressable: typeof Phones.Pressable = ({ hitSlop, children, style, ...props }) => {
  if (hitSlop == null) {
    return (
      <PressableBase {...props} style={style}>
        {children}
      </PressableBase>
    );
  }
  return (
    <PressableBase
      {...props}
      style={(state) => [NO_LAYER, typeof style === 'function' ? style(state) : style]}
    >
      {(state) => (
        <>
          <View style={[styles.margin, outside(hitSlop)]} />
          {typeof children === 'function' ? children(state) : children}
        </>
      )}
    </PressableBase>
  );
};

function outside(slop: Insets | number): Insets {
  const {
    top = 0,
    right = 0,
    bottom = 0,
    left = 0,
  } = typeof slop === 'number' ? { top: slop, right: slop, bottom: slop, left: slop } : slop;
  return { top: -top, right: -right, bottom: -bottom, left: -left };
}

/**
 * React Native gives each element a `zIndex`, and so a stacking context of its own. This style
 * removes it, so that the invisible child that enlarges a button's press area lies behind other
 * buttons.
 */
const NO_LAYER = Object({ zIndex: 'auto' });

const styles = StyleSheet.create({ margin: { position: 'absolute', zIndex: -1 } });
