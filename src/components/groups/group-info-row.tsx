import type { ComponentType } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { IconChevronRight16 } from '@/components/icons';
import type { IconProps } from '@/components/icons/glyph';
import { AppText } from '@/components/ui/app-text';
import { badgeCount } from '@/lib/badge-count';
import { C, R, S, T } from '@/theme/tokens';

interface Props {
  Icon: ComponentType<IconProps>;
  label: string;
  sub?: string;
  /** Leaves the second line untranslated, because people wrote it. */
  isSubRaw?: boolean;
  /** Number of things that wait for the user on the page behind this row. */
  badge?: number;
  /** Without this function the row can't be pressed. */
  onPress?: () => void;
  isLast?: boolean;
}

/** A row that shows one detail of a group and opens the page with more about it. */
export function GroupInfoRow({ Icon, onPress, isLast = false, badge = 0, ...texts }: Props) {
  const { label, sub, isSubRaw } = texts;
  return (
    <Pressable
      role={onPress && 'button'}
      disabled={!onPress}
      onPress={onPress}
      style={({ pressed }) => [styles.row, pressed && styles.pressed]}
    >
      <View style={styles.icon}>
        <Icon size={18} color={C.inkAccent} />
      </View>
      <View style={[styles.rest, !isLast && styles.ruled]}>
        <View style={styles.texts}>
          <AppText numberOfLines={1} style={styles.label}>
            {label}
          </AppText>
          {sub ? (
            <AppText raw={isSubRaw} numberOfLines={1} style={styles.sub}>
              {sub}
            </AppText>
          ) : null}
        </View>
        {badge > 0 && (
          <AppText raw style={styles.badge}>
            {badgeCount(badge)}
          </AppText>
        )}
        {onPress && <IconChevronRight16 color={C.chevron} />}
      </View>
    </Pressable>
  );
}

const styles = StyleSheet.create({
  row: { alignItems: 'center', flexDirection: 'row', gap: S.md, paddingLeft: S.lg },
  pressed: { backgroundColor: C.bgPage },
  icon: {
    alignItems: 'center',
    backgroundColor: C.surfaceLilacSoft,
    borderRadius: R.sm,
    height: 32,
    justifyContent: 'center',
    width: 32,
  },
  rest: {
    alignItems: 'center',
    flex: 1,
    flexDirection: 'row',
    gap: S.sm,
    minHeight: 58,
    minWidth: 0,
    paddingRight: S.lg,
  },
  ruled: { borderBottomColor: C.divider, borderBottomWidth: 1 },
  texts: { flex: 1, gap: S.xxs, minWidth: 0 },
  label: { ...T.body, color: C.ink },
  sub: { ...T.tiny, color: C.textSecondary },
  badge: {
    ...T.tinyMedium,
    backgroundColor: C.danger,
    borderRadius: R.pill,
    color: C.white,
    lineHeight: 18,
    minWidth: 18,
    overflow: 'hidden',
    paddingHorizontal: 5,
    textAlign: 'center',
  },
});
