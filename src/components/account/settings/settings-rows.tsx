import type { ReactNode } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { IconCheck20, IconChevronRight16 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { C, R, S, T } from '@/theme/tokens';

const TILE = 29;
/** Where the label of a row with a tile begins. */
export const TILE_INSET = S.lg + TILE + S.md;

export const Rule = ({ inset = S.lg }: { inset?: number }) => (
  <View style={[styles.rule, { marginLeft: inset }]} />
);

interface LinkProps {
  icon?: ReactNode;
  /** Of the small tile behind the icon. */
  tint?: string;
  label: string;
  value?: string;
  /** The value says that something protects the user. */
  isOn?: boolean;
  /** Something new waits there. */
  dot?: boolean;
  /** Without it there is nothing to press. */
  onPress?: () => void;
}

/** Shows how something is set, and leads to where it can be changed. */
export const LinkRow = ({ icon, tint, label, value, isOn, dot, onPress }: LinkProps) => (
  <Pressable
    role={onPress && 'button'}
    disabled={!onPress}
    onPress={onPress}
    style={({ pressed }) => [styles.row, pressed && styles.pressed]}
  >
    {icon && <View style={[styles.tile, { backgroundColor: tint }]}>{icon}</View>}
    <AppText style={styles.label}>{label}</AppText>
    {value ? <AppText style={[styles.value, isOn && styles.on]}>{value}</AppText> : null}
    {dot && <View style={styles.dot} />}
    {onPress && !dot && <IconChevronRight16 size={15} color={C.chevron} />}
  </Pressable>
);

interface ChoiceProps {
  label: string;
  selected: boolean;
  onPress: () => void;
}

/** One of several, of which one holds. */
export const ChoiceRow = ({ label, selected, onPress }: ChoiceProps) => (
  <Pressable
    role="radio"
    aria-checked={selected}
    onPress={onPress}
    style={({ pressed }) => [styles.row, pressed && styles.pressed]}
  >
    <AppText style={styles.label}>{label}</AppText>
    {selected && <IconCheck20 size={17} color={C.inkAccent} />}
  </Pressable>
);

const styles = StyleSheet.create({
  rule: { backgroundColor: C.divider, height: 1 },
  row: {
    alignItems: 'center',
    flexDirection: 'row',
    gap: S.md,
    minHeight: 52,
    paddingHorizontal: S.lg,
    paddingVertical: S.sm,
  },
  pressed: { backgroundColor: C.divider },
  tile: {
    alignItems: 'center',
    borderRadius: R.sm,
    height: TILE,
    justifyContent: 'center',
    width: TILE,
  },
  label: { ...T.body, color: C.ink, flex: 1 },
  // Long ones leave the label its place.
  value: { ...T.caption, color: C.textSecondary, maxWidth: '45%', textAlign: 'right' },
  on: { ...T.captionMedium, color: C.success },
  dot: { backgroundColor: C.danger, borderRadius: R.pill, height: 8, width: 8 },
});
