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
  // With `onPress`, this is the area around a dialog, and keeps the Tab key within it. Without, it
  // is the dialog's own panel.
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
