import { Pressable, type PressableProps, StyleSheet, type ViewStyle } from 'react-native';

interface Props extends PressableProps {
  style?: ViewStyle | ViewStyle[];
}

/**
 * The area around a dialog, which takes presses. Screen readers and the keyboard pass it by: it
 * would hide from them what stands inside, and the dialog's own buttons do the same.
 */
export function Backdrop({ style, ...props }: Props) {
  return <Pressable accessible={false} tabIndex={-1} {...props} style={[styles.area, style]} />;
}

const styles = StyleSheet.create({ area: { cursor: 'auto' } });
