import { Pressable, type PressableProps, StyleSheet, type ViewStyle } from 'react-native';
import { useCover } from '@/hooks/use-cover';

interface Props extends PressableProps {
  style?: ViewStyle | ViewStyle[];
}

/**
 * The area around a dialog, which takes presses. Screen readers and the keyboard pass it by: it
 * would hide from them what stands inside, and the dialog's own buttons do the same.
 */
export function Backdrop({ style, ...props }: Props) {
  // The one without `onPress` is the dialog itself, inside the other.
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
