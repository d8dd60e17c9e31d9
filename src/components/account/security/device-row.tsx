import { StyleSheet, View } from 'react-native';
import type { DeviceListItem } from '@/components/account/devices-data';
import { IconDeviceLaptop18, IconDevicePhone18, IconDeviceTablet18 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { useT } from '@/i18n/i18n';
import { Pressable } from '@/platform/views/pressable';
import { C, FontFamily, R, S, T } from '@/theme/tokens';

const ICONS = { desktop: IconDeviceLaptop18, web: IconDeviceTablet18, phone: IconDevicePhone18 };

interface Props extends DeviceListItem {
  isFirst: boolean;
  onRemove: () => void;
}

export function DeviceRow({
  name,
  system,
  kind,
  current,
  online,
  lastSeen,
  isFirst,
  onRemove,
}: Props) {
  const t = useT();
  const Icon = ICONS[kind];
  return (
    <View style={[styles.row, !isFirst && styles.ruled]}>
      <View style={styles.tile}>
        <Icon size={20} />
      </View>
      <View style={styles.texts}>
        <View style={styles.line}>
          <View style={styles.nameLine}>
            <AppText raw numberOfLines={1} style={styles.name}>
              {name}
            </AppText>
            {current && <AppText style={styles.badge}>当前</AppText>}
          </View>
          {!current && (
            <Pressable
              role="button"
              aria-label={`${t('移除')} ${name}`}
              hitSlop={S.sm}
              onPress={onRemove}
            >
              <AppText style={styles.remove}>移除</AppText>
            </Pressable>
          )}
        </View>
        <View style={styles.line}>
          <AppText raw numberOfLines={1} style={styles.system}>
            {system}
          </AppText>
          <AppText numberOfLines={1} style={[styles.lastSeen, online && styles.online]}>
            {lastSeen}
          </AppText>
        </View>
      </View>
    </View>
  );
}

const styles = StyleSheet.create({
  row: {
    alignItems: 'center',
    flexDirection: 'row',
    gap: S.md,
    minHeight: 68,
    paddingHorizontal: S.lg,
    paddingVertical: S.md,
  },
  ruled: { borderTopColor: C.divider, borderTopWidth: StyleSheet.hairlineWidth },
  tile: {
    alignItems: 'center',
    backgroundColor: C.surfaceLilacSoft,
    borderRadius: R.md,
    height: 40,
    justifyContent: 'center',
    width: 40,
  },
  texts: { flex: 1, gap: S.xxs },
  line: { alignItems: 'center', flexDirection: 'row', gap: S.sm },
  nameLine: { alignItems: 'center', flex: 1, flexDirection: 'row', gap: 6 },
  name: { ...T.bodyMedium, color: C.ink, flexShrink: 1 },
  badge: {
    ...T.labelMedium,
    backgroundColor: C.surfaceLilacSoft,
    borderRadius: R.xs,
    color: C.inkAccent,
    flexShrink: 0,
    overflow: 'hidden',
    paddingHorizontal: 6,
    paddingVertical: 1,
  },
  system: { ...T.tinyMono, color: C.textSecondary, flex: 1, fontFamily: FontFamily.monoRegular },
  // The time when the device was last online is never shortened. If there is too little room, the
  // name of the operating system is.
  lastSeen: { ...T.tiny, color: C.textTertiary },
  online: { color: C.success },
  remove: { ...T.captionMedium, color: C.danger },
});
