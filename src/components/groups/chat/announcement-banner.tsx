import { StyleSheet, View } from 'react-native';
import { IconCloseThin20, IconMegaphone16 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { useT } from '@/i18n/i18n';
import { Pressable } from '@/platform/views/pressable';
import { C, S } from '@/theme/tokens';

interface Props {
  onPress: () => void;
  onClose: () => void;
}

export function AnnouncementBanner({ onPress, onClose }: Props) {
  const t = useT();
  return (
    <View style={styles.bar}>
      <Pressable role="button" aria-label={t('查看群公告')} onPress={onPress} style={styles.main}>
        <IconMegaphone16 color={C.inkAccent} />
        <AppText numberOfLines={1} style={styles.text}>
          群主更新了群公告
        </AppText>
      </Pressable>
      <Pressable role="button" aria-label={t('关闭公告提示')} hitSlop={10} onPress={onClose}>
        <IconCloseThin20 color={C.textSecondary} />
      </Pressable>
    </View>
  );
}

const styles = StyleSheet.create({
  bar: {
    alignItems: 'center',
    backgroundColor: C.surfaceLilacSoft,
    flexDirection: 'row',
    gap: S.md,
    height: 46,
    paddingHorizontal: S.lg,
  },
  main: { alignItems: 'center', flex: 1, flexDirection: 'row', gap: S.sm, height: '100%' },
  text: { color: C.inkAccent, flex: 1, fontSize: 14, lineHeight: 16.8 },
});
