import { Pressable, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { IconChevronLeft24, IconClose20 } from '@/components/icons';
import { AppSwitch } from '@/components/ui/app-switch';
import { AppText } from '@/components/ui/app-text';
import { Backdrop } from '@/components/ui/backdrop';
import { useT } from '@/i18n/i18n';
import { Modal } from '@/platform/views/modal';
import { ConfColors, ConfMetrics } from '@/theme/call-design';
import { FontFamily, R, S, T } from '@/theme/tokens';

interface Props {
  visible: boolean;
  muteOnJoin: boolean;
  onChangeMuteOnJoin: (muteOnJoin: boolean) => void;
  onDismiss: () => void;
}

export function ConferenceSettingsSheet(props: Props) {
  const { visible, muteOnJoin, onChangeMuteOnJoin, onDismiss } = props;
  const t = useT();
  const { bottom } = useSafeAreaInsets();
  return (
    <Modal
      aria-label={t('群视频通话设置')}
      animationType="slide"
      onRequestClose={onDismiss}
      statusBarTranslucent
      transparent
      visible={visible}
    >
      <Backdrop onPress={onDismiss} style={styles.above} />
      <View style={[styles.sheet, { paddingBottom: bottom }]}>
        <View style={styles.bar}>
          <Pressable
            role="button"
            aria-label={t('返回')}
            onPress={onDismiss}
            style={styles.barButton}
          >
            <IconChevronLeft24 size={14} color={ConfColors.text} />
          </Pressable>
          <AppText role="heading" numberOfLines={1} style={styles.title}>
            群视频通话设置
          </AppText>
          <Pressable
            role="button"
            aria-label={t('关闭')}
            onPress={onDismiss}
            style={styles.barButton}
          >
            <IconClose20 size={14} color={ConfColors.text} />
          </Pressable>
        </View>
        <AppText style={styles.hint}>设置仅对成员生效，群主不受限制。</AppText>
        <View style={styles.card}>
          <AppText style={styles.label}>成员默认静音</AppText>
          <AppSwitch
            accessibilityLabel={t('成员默认静音')}
            value={muteOnJoin}
            onValueChange={onChangeMuteOnJoin}
            trackOn={ConfColors.on}
            trackOff={ConfColors.ctlOff}
          />
        </View>
      </View>
    </Modal>
  );
}

const styles = StyleSheet.create({
  above: { flex: 1 },
  sheet: {
    backgroundColor: ConfColors.card,
    borderTopLeftRadius: R.xl,
    borderTopRightRadius: R.xl,
    height: 355,
  },
  bar: { alignItems: 'center', flexDirection: 'row', padding: S.sm },
  barButton: { alignItems: 'center', height: 44, justifyContent: 'center', width: 44 },
  title: {
    color: ConfColors.text,
    flex: 1,
    fontFamily: FontFamily.bold,
    fontSize: 17,
    lineHeight: 20.4,
    textAlign: 'center',
  },
  hint: { ...T.hint, color: ConfColors.subText, marginHorizontal: ConfMetrics.padH },
  card: {
    alignItems: 'center',
    backgroundColor: ConfColors.bg,
    borderRadius: R.lg,
    flexDirection: 'row',
    justifyContent: 'space-between',
    margin: ConfMetrics.padH,
    padding: S.lg,
  },
  label: { ...T.menuItem, color: ConfColors.text },
});
