import { Pressable, type PressableProps, StyleSheet, type ViewStyle } from 'react-native';
import { useCover } from '@/hooks/use-cover';

interface Props extends PressableProps {
  style?: ViewStyle | ViewStyle[];
}

/**
 * The area around a dialog or menu, which takes presses. Screen readers and the keyboard skip it:
 * as a button it would hide the dialog inside it from them, and they can close the dialog in other
 * ways.
 */
export function Backdrop({ style, ...props }: Props) {
  // Only the area around a dialog has `onPress`, and keeps the Tab key in the dialog. The dialog's
  // own panel can be a `Backdrop` without `onPress`.
  const area = useCover(!!props.onPress);
  return (
    <Pressable
      ref={area}
      accessible={false}
      tabIndex={-1}
      {...props}
      style={[styles.area, style]}
    />
  );
}

const styles = StyleSheet.create({ area: { cursor: 'auto' } });
