import type { ReactNode } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { IconCheck20, IconChevronRight16 } from '@/components/icons';
import { C, S, T } from '@/theme/tokens';
import { AppText } from './app-text';

/** A card of rows. It cuts their outer corners to its own round ones. */
export function SettingsCard({ children }: { children: ReactNode }) {
  return <View style={styles.card}>{children}</View>;
}

/** Cards under a common heading. */
export function SettingsGroup({ title, children }: { title: string; children: ReactNode }) {
  return (
    <View style={styles.group}>
      <AppText role="heading" style={styles.heading}>
        {title}
      </AppText>
      {children}
    </View>
  );
}

/** An explanation below a card. */
export function SettingsNote({ text }: { text: string }) {
  return <AppText style={styles.note}>{text}</AppText>;
}

interface RowProps {
  label: string;
  sub?: string;
  value?: string;
  /** If this is given, the row is one of several choices. */
  checked?: boolean;
  chevron?: boolean;
  /** Replaces value, check mark and chevron. */
  right?: ReactNode;
  /**
   * Only changes the look. The row can still be pressed, for example to explain why it can't be
   * used.
   */
  dim?: boolean;
  mutedLabel?: boolean;
  onPress?: () => void;
  /** Leaves out the divider below the row. */
  last?: boolean;
  compact?: boolean;
  /** Smallest height of the row. It overrides the height that `compact` gives. */
  height?: number;
  dividerInset?: number;
}

export function SettingsRow({ onPress, ...props }: RowProps) {
  if (!onPress) return <RowContent {...props} />;
  return (
    <Pressable
      role={props.checked === undefined ? 'button' : 'radio'}
      aria-checked={props.checked}
      onPress={onPress}
      style={({ pressed }) => [styles.press, pressed && styles.pressed]}
    >
      <RowContent {...props} />
    </Pressable>
  );
}

function RowContent({
  label,
  sub,
  value,
  checked,
  chevron,
  right,
  dim,
  mutedLabel,
  last,
  compact,
  height = compact ? 50 : 58,
  dividerInset = 0,
}: Omit<RowProps, 'onPress'>) {
  return (
    <View style={[styles.row, { minHeight: height }]}>
      <View style={[styles.texts, dim && styles.dim]}>
        <AppText style={[styles.label, mutedLabel && styles.muted]}>{label}</AppText>
        {sub ? (
          <AppText numberOfLines={2} style={styles.sub}>
            {sub}
          </AppText>
        ) : null}
      </View>
      {right ?? (
        <View style={styles.tail}>
          {value ? <AppText style={styles.value}>{value}</AppText> : null}
          {checked && <IconCheck20 color={C.inkAccent} />}
          {chevron && <IconChevronRight16 size={15} color={C.textSecondary} />}
        </View>
      )}
      {!last && <View style={[styles.divider, { left: dividerInset, right: dividerInset }]} />}
    </View>
  );
}

const styles = StyleSheet.create({
  card: { backgroundColor: C.white, borderRadius: 16, overflow: 'hidden' },
  group: { gap: S.sm },
  heading: { ...T.caption, color: C.textSecondary, marginLeft: S.xs },
  note: {
    color: C.textSecondary,
    fontSize: 13,
    lineHeight: 18,
    marginHorizontal: S.xs,
    marginTop: S.sm,
  },
  // The focus ring is drawn inside the row, because the card would cut it off around the row.
  press: { outlineOffset: -2 },
  pressed: { opacity: 0.6 },
  row: { alignItems: 'center', flexDirection: 'row', gap: S.md, paddingHorizontal: S.lg },
  texts: { flex: 1, paddingVertical: 10 },
  dim: { opacity: 0.4 },
  label: { color: C.ink, fontSize: 15, lineHeight: 18 },
  muted: { color: C.textTertiary },
  sub: { color: C.textSecondary, fontSize: 12, lineHeight: 14.4, marginTop: 2 },
  // Long values wrap, so that the label keeps its room.
  tail: {
    alignItems: 'center',
    flexDirection: 'row',
    gap: 6,
    maxWidth: '60%',
    paddingVertical: S.xs,
  },
  value: {
    color: C.textTertiary,
    flexShrink: 1,
    fontSize: 13,
    lineHeight: 15.6,
    textAlign: 'right',
  },
  divider: {
    backgroundColor: C.divider,
    bottom: 0,
    height: StyleSheet.hairlineWidth,
    position: 'absolute',
  },
});
