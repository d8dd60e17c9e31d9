import type { ReactNode } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { IconChevronRight16 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { C, S, T } from '@/theme/tokens';

interface Props {
  icon: ReactNode;
  label: string;
  /** The current value of the setting, already translated. */
  badge?: string;
  onPress: () => void;
  /** Whether this is the last row, which has no line below it. */
  last?: boolean;
}

/** A row on the user's own page that opens a page of settings. */
export function Row({ icon, label, badge, onPress, last = false }: Props) {
  return (
    <Pressable
      role="button"
      onPress={onPress}
      style={({ pressed }) => [styles.row, pressed && styles.pressed]}
    >
      <View style={styles.tile}>{icon}</View>
      <View style={[styles.rest, !last && styles.divided]}>
        <AppText numberOfLines={1} style={styles.label}>
          {label}
        </AppText>
        {badge ? (
          <AppText raw numberOfLines={1} ellipsizeMode="tail" style={styles.badge}>
            {badge}
          </AppText>
        ) : null}
        <IconChevronRight16 color={C.chevron} />
      </View>
    </Pressable>
  );
}

const styles = StyleSheet.create({
  row: { alignItems: 'center', flexDirection: 'row', gap: S.md, height: 58, paddingLeft: S.lg },
  pressed: { backgroundColor: C.bgPage },
  tile: {
    alignItems: 'center',
    backgroundColor: C.bgPage,
    borderRadius: 10,
    height: 34,
    justifyContent: 'center',
    width: 34,
  },
  rest: {
    alignItems: 'center',
    alignSelf: 'stretch',
    flex: 1,
    flexDirection: 'row',
    gap: S.sm,
    minWidth: 0,
    paddingRight: S.lg,
  },
  divided: { borderBottomColor: C.divider, borderBottomWidth: StyleSheet.hairlineWidth },
  label: { ...T.body, color: C.ink, flex: 1 },
  badge: { ...T.caption, color: C.textTertiary, maxWidth: 150 },
});
