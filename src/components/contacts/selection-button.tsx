import { Pressable, StyleSheet } from 'react-native';
import { AppText } from '@/components/ui/app-text';
import { C, R, T } from '@/theme/tokens';

interface Props {
  /** Already translated, with the number of selected people. */
  label: string;
  disabled: boolean;
  onPress: () => void;
}

/** The button below a list with checkboxes. It applies an action to all selected people. */
export function SelectionButton({ label, disabled, onPress }: Props) {
  return (
    <Pressable
      role="button"
      disabled={disabled}
      onPress={onPress}
      style={({ pressed }) => [
        styles.button,
        pressed && styles.pressed,
        disabled && styles.disabled,
      ]}
    >
      <AppText style={styles.label}>{label}</AppText>
    </Pressable>
  );
}

const styles = StyleSheet.create({
  button: {
    alignItems: 'center',
    backgroundColor: C.danger,
    borderRadius: R.button,
    height: 50,
    justifyContent: 'center',
  },
  pressed: { opacity: 0.85 },
  disabled: { opacity: 0.4 },
  label: { ...T.buttonText, color: C.white },
});
