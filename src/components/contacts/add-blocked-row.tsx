import { router } from 'expo-router';
import { Pressable, StyleSheet } from 'react-native';
import { IconPerson24 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { C, R, S, T } from '@/theme/tokens';

/** Opens the list of contacts that can be blocked. */
export function AddBlockedRow({ label }: { label: string }) {
  return (
    <Pressable
      role="button"
      onPress={() => router.push('/blacklist-add')}
      style={({ pressed }) => [styles.row, pressed && styles.pressed]}
    >
      <IconPerson24 color={C.inkAccent} />
      <AppText numberOfLines={1} style={styles.label}>
        {label}
      </AppText>
    </Pressable>
  );
}

const styles = StyleSheet.create({
  row: {
    alignItems: 'center',
    backgroundColor: C.white,
    borderRadius: R.lg,
    flexDirection: 'row',
    gap: S.md,
    height: 56,
    paddingHorizontal: S.lg,
  },
  pressed: { backgroundColor: C.surfaceLilacSoft },
  label: { ...T.itemTitleRegular, color: C.inkAccent, flex: 1 },
});
