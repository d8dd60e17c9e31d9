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
  /** What people wrote is shown as it stands. */
  isSubRaw?: boolean;
  /** How many things wait there. */
  badge?: number;
  /** Without it there is nothing to press. */
  onPress?: () => void;
  isLast?: boolean;
}

/** Says something of a group, and leads to where there is more. */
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
