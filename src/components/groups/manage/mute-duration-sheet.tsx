import { Pressable, StyleSheet } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { AnimatedBottomSheet } from '@/components/ui/animated-bottom-sheet';
import { AppText } from '@/components/ui/app-text';
import { SheetGrabber } from '@/components/ui/sheet-grabber';
import { useT } from '@/i18n/i18n';
import { MUTE_DURATIONS } from '@/services/groups/device-store/group-mute-texts';
import { C, S, T } from '@/theme/tokens';

interface Props {
  visible: boolean;
  /** The name of the member to mute. For several members, their number as a translated text. */
  memberName: string;
  /** Receives the duration in milliseconds; 0 means for ever. */
  onPick: (ms: number) => void;
  onClose: () => void;
}

export function MuteDurationSheet({ visible, memberName, onPick, onClose }: Props) {
  const t = useT();
  const { bottom } = useSafeAreaInsets();
  const title = t('禁言时长 · {memberName}', { memberName });
  return (
    <AnimatedBottomSheet
      visible={visible}
      aria-label={title}
      backdropColor="rgba(0, 0, 0, 0.4)"
      statusBarTranslucent
      onBackdropPress={onClose}
      onRequestClose={onClose}
      panelStyle={{ paddingBottom: bottom + S.sm, paddingTop: S.sm }}
    >
      <SheetGrabber />
      <AppText raw role="heading" numberOfLines={1} style={styles.title}>
        {title}
      </AppText>
      {MUTE_DURATIONS.map(({ label, ms }) => (
        <Pressable
          key={ms}
          role="button"
          onPress={() => onPick(ms)}
          style={({ pressed }) => [styles.row, pressed && styles.pressed]}
        >
          <AppText style={styles.label}>{label}</AppText>
        </Pressable>
      ))}
    </AnimatedBottomSheet>
  );
}

const styles = StyleSheet.create({
  title: {
    ...T.captionMedium,
    color: C.textSecondary,
    paddingHorizontal: S.lg,
    paddingVertical: S.md,
    textAlign: 'center',
  },
  row: {
    alignItems: 'center',
    borderTopColor: C.divider,
    borderTopWidth: 1,
    height: 52,
    justifyContent: 'center',
  },
  pressed: { backgroundColor: C.bgPage },
  label: { ...T.menuItem, color: C.ink },
});
