import { StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { TwoFactorPrompt } from '@/components/account/two-factor-prompt';
import { IconDevice20 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { AuthScreen, Screen } from '@/components/ui/screen';
import { goBack } from '@/navigation/go-back';
import { Pressable } from '@/platform/views/pressable';
import { C, R, S, T } from '@/theme/tokens';
import { BusyOverlay } from './busy-overlay';
import { usePairConfirm } from './use-pair-confirm';

/** Asks the user whether a new device may use the signed-in identity. */
export function PairConfirmScreenImpl() {
  const { offer, isRunning, confirm, leave, promptProps } = usePairConfirm();
  const { bottom } = useSafeAreaInsets();

  if (!offer) return <NothingToConfirm />;
  return (
    <AuthScreen>
      <Screen title="设备登录" onBack={leave}>
        <View style={styles.content}>
          <View style={styles.tile}>
            <IconDevice20 size={36} color={C.white} />
          </View>
          <AppText role="heading" style={styles.heading}>
            新设备登录 DID
          </AppText>
          <View style={styles.card}>
            <Row label="设备" value={offer.label} />
          </View>
        </View>
        <View style={[styles.buttons, { paddingBottom: bottom + S.lg }]}>
          <Choice label="取消" onPress={leave} />
          <Choice label="确认" isFilled onPress={confirm} />
        </View>
      </Screen>
      {isRunning && <BusyOverlay text="正在验证并授权…" />}
      <TwoFactorPrompt {...promptProps} />
    </AuthScreen>
  );
}

function NothingToConfirm() {
  return (
    <AuthScreen>
      <Screen title="设备登录">
        <View style={styles.empty}>
          <AppText style={styles.secondary}>没有待确认的设备</AppText>
          <Pressable role="link" hitSlop={S.md} onPress={goBack}>
            <AppText style={styles.link}>返回</AppText>
          </Pressable>
        </View>
      </Screen>
    </AuthScreen>
  );
}

function Row({ label, value }: { label: string; value: string | undefined }) {
  return (
    <View style={styles.row}>
      <AppText style={styles.secondary}>{label}</AppText>
      <AppText raw={!!value} numberOfLines={1} style={styles.value}>
        {value || '未知设备'}
      </AppText>
    </View>
  );
}

interface ChoiceProps {
  label: string;
  isFilled?: boolean;
  onPress: () => void;
}

function Choice({ label, isFilled = false, onPress }: ChoiceProps) {
  return (
    <Pressable
      role="button"
      onPress={onPress}
      style={({ pressed }) => [styles.button, isFilled && styles.filled, pressed && styles.pressed]}
    >
      <AppText style={[T.buttonText, { color: isFilled ? C.white : C.ink }]}>{label}</AppText>
    </Pressable>
  );
}

const styles = StyleSheet.create({
  content: { alignItems: 'center', flex: 1, paddingHorizontal: S.xl, paddingTop: 48 },
  tile: {
    alignItems: 'center',
    backgroundColor: C.inkAccent,
    borderRadius: R.xxl,
    height: 80,
    justifyContent: 'center',
    width: 80,
  },
  heading: { ...T.titleMd, color: C.ink, marginTop: S.xl, textAlign: 'center' },
  card: {
    alignSelf: 'stretch',
    backgroundColor: C.white,
    borderRadius: R.lg,
    marginTop: S.xl,
  },
  row: {
    alignItems: 'center',
    flexDirection: 'row',
    gap: S.lg,
    minHeight: 52,
    paddingHorizontal: S.lg,
  },
  secondary: { ...T.body, color: C.textSecondary },
  value: { ...T.bodyMedium, color: C.ink, flex: 1, textAlign: 'right' },
  buttons: { flexDirection: 'row', gap: S.md, paddingHorizontal: S.xl },
  button: {
    alignItems: 'center',
    backgroundColor: C.white,
    borderRadius: R.button,
    flex: 1,
    height: 50,
    justifyContent: 'center',
  },
  filled: { backgroundColor: C.inkAccent },
  pressed: { opacity: 0.85 },
  empty: { alignItems: 'center', flex: 1, gap: S.lg, justifyContent: 'center' },
  link: { ...T.bodyMedium, color: C.inkAccent },
});
