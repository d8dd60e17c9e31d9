import type { ReactNode } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { IconChevronRight16 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { C, R, S, T } from '@/theme/tokens';

const TILE = 30;
/** Where the labels begin. */
export const LABEL_INSET = S.lg + TILE + S.md;

interface Props {
  icon: ReactNode;
  /** Behind the icon. */
  tint: string;
  label: string;
  value?: string;
  /** Something new waits behind the row. */
  dot?: boolean;
  /** Without it there is nothing to press. */
  onPress?: () => void;
}

export const Row = ({ icon, tint, label, value, dot = false, onPress }: Props) => (
  <Pressable
    role={onPress && 'button'}
    disabled={!onPress}
    onPress={onPress}
    style={({ pressed }) => [styles.row, pressed && styles.pressed]}
  >
    <View style={[styles.tile, { backgroundColor: tint }]}>{icon}</View>
    <AppText numberOfLines={1} style={styles.label}>
      {label}
    </AppText>
    {value ? (
      <AppText numberOfLines={1} style={styles.value}>
        {value}
      </AppText>
    ) : null}
    {dot && <View style={styles.dot} />}
    {onPress && !dot && <IconChevronRight16 size={18} color={C.textTertiary} />}
  </Pressable>
);

const styles = StyleSheet.create({
  row: {
    alignItems: 'center',
    flexDirection: 'row',
    gap: S.md,
    minHeight: 56,
    paddingHorizontal: S.lg,
  },
  pressed: { backgroundColor: C.bgPage },
  tile: {
    alignItems: 'center',
    borderRadius: R.sm,
    height: TILE,
    justifyContent: 'center',
    width: TILE,
  },
  label: { ...T.body, color: C.ink, flex: 1 },
  value: { ...T.caption, color: C.textTertiary, flexShrink: 1 },
  dot: { backgroundColor: C.danger, borderRadius: R.pill, height: 8, width: 8 },
});
