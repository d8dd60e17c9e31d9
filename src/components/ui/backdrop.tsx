import { Pressable, type PressableProps, StyleSheet, type ViewStyle } from 'react-native';
import { takeDialogFocus } from '@/platform/input/dialog-focus';

interface Props extends PressableProps {
  style?: ViewStyle | ViewStyle[];
}

/**
 * The area around a dialog, which takes presses. Screen readers and the keyboard pass it by: it
 * would hide from them what stands inside, and the dialog's own buttons do the same.
 */
export function Backdrop({ style, ...props }: Props) {
  return (
    <Pressable
      // The one without `onPress` is the dialog itself, inside the other.
      ref={props.onPress ? takeDialogFocus : undefined}
      accessible={false}
      tabIndex={-1}
      {...props}
      style={[styles.area, style]}
    />
  );
}

const styles = StyleSheet.create({ area: { cursor: 'auto' } });
