import type { ReactNode } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { IconCheck20, IconChevronRight16 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { C, R, S, T } from '@/theme/tokens';

const TILE = 29;
/** The left edge of the label in a row that has an icon. */
export const TILE_INSET = S.lg + TILE + S.md;

export const Rule = ({ inset = S.lg }: { inset?: number }) => (
  <View style={[styles.rule, { marginLeft: inset }]} />
);

interface LinkProps {
  icon?: ReactNode;
  /** The colour of the small tile behind the icon. */
  tint?: string;
  label: string;
  value?: string;
  /** Whether the value is a protection that is turned on, which gets a colour of its own. */
  isOn?: boolean;
  /**
   * Shows a dot instead of the arrow, because the row leads to something new, such as an update.
   */
  dot?: boolean;
  /** A row without `onPress` can't be pressed. */
  onPress?: () => void;
}

/** A row on a page of settings, which can show a value and open another page. */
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

/** One choice of several, only one of which can be selected. */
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
  // A long value wraps, so that the label keeps its room.
  value: { ...T.caption, color: C.textSecondary, maxWidth: '45%', textAlign: 'right' },
  on: { ...T.captionMedium, color: C.success },
  dot: { backgroundColor: C.danger, borderRadius: R.pill, height: 8, width: 8 },
});
