import { Pressable, StyleSheet } from 'react-native';
import { AppText } from '@/components/ui/app-text';
import { C, R, S, T } from '@/theme/tokens';

export const Btn = ({ label, onPress }: { label: string; onPress: () => void }) => (
  <Pressable
    role="button"
    onPress={onPress}
    style={({ pressed }) => [styles.button, pressed && styles.pressed]}
  >
    <AppText style={styles.label}>{label}</AppText>
  </Pressable>
);

const styles = StyleSheet.create({
  button: {
    backgroundColor: C.link,
    borderRadius: R.pill,
    paddingHorizontal: S.lg,
    paddingVertical: S.md,
  },
  pressed: { opacity: 0.6 },
  label: { ...T.hintMedium, color: C.white },
});
