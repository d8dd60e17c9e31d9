import { Pressable, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { TwoFactorPrompt } from '@/components/account/two-factor-prompt';
import { AppText, AppTextInput } from '@/components/ui/app-text';
import { Backdrop } from '@/components/ui/backdrop';
import { Spinner } from '@/components/ui/spinner';
import { useBackPress } from '@/hooks/use-back-press';
import { useKeyboard } from '@/hooks/use-keyboard';
import { useT } from '@/i18n/i18n';
import { goBack } from '@/navigation/go-back';
import { C, R, S, T } from '@/theme/tokens';
import { useRevoke } from './use-revoke';

/**
 * Asks whether to delete the signed-in identity for good. The dialog lies on top of the screen that
 * opened it.
 */
export function RevokeScreenImpl() {
  const t = useT();
  const revoke = useRevoke();
  const { keyboardHeight } = useKeyboard();
  const { bottom } = useSafeAreaInsets();
  const lift = Math.max(0, keyboardHeight - bottom) / 2;
  const close = () => {
    if (!revoke.isRunning) goBack();
  };
  useBackPress(true, close);
  return (
    <>
      <Backdrop onPress={close} style={styles.page}>
        {/* Catches presses between the dialog's controls, which would otherwise close it. */}
        <Backdrop
          role="dialog"
          aria-label={t('注销 DID')}
          style={[styles.card, { transform: [{ translateY: -lift }] }]}
        >
          {revoke.isRunning ? <Progress isWallet={revoke.isWallet} /> : <Question {...revoke} />}
        </Backdrop>
      </Backdrop>
      <TwoFactorPrompt {...revoke.promptProps} submitLabel="验证并注销" busyLabel="注销中…" />
    </>
  );
}

function Question(props: ReturnType<typeof useRevoke>) {
  const { typed, setTyped, confirmWord, canConfirm, confirm } = props;
  const t = useT();
  const label = t('请输入：{confirmWord}', { confirmWord });
  return (
    <>
      <AppText role="heading" style={styles.title}>
        注销 DID
      </AppText>
      <AppText style={styles.warning}>身份与全部数据将被删除，不可恢复</AppText>
      <AppText style={styles.label}>{label}</AppText>
      <AppTextInput
        aria-label={label}
        autoCapitalize="none"
        autoCorrect={false}
        onChangeText={setTyped}
        onSubmitEditing={confirm}
        placeholder={confirmWord}
        style={styles.input}
        value={typed}
      />
      <View style={styles.buttons}>
        <Pressable role="button" onPress={goBack} style={[styles.button, styles.cancel]}>
          <AppText style={[T.buttonText, { color: C.ink }]}>取消</AppText>
        </Pressable>
        <Pressable
          role="button"
          disabled={!canConfirm}
          onPress={confirm}
          style={[styles.button, styles.confirm, !canConfirm && styles.dimmed]}
        >
          <AppText style={[T.buttonText, { color: C.white }]}>{confirmWord}</AppText>
        </Pressable>
      </View>
    </>
  );
}

const Progress = ({ isWallet }: { isWallet: boolean }) => (
  <View style={styles.progress}>
    <Spinner size="large" />
    {isWallet && (
      <AppText role="status" style={styles.title}>
        请在钱包中签名
      </AppText>
    )}
    <AppText role="status" style={styles.warning}>
      {isWallet ? '确认注销…' : '正在确认注销…'}
    </AppText>
  </View>
);

const styles = StyleSheet.create({
  page: {
    alignItems: 'center',
    backgroundColor: 'rgba(0, 0, 0, 0.3)',
    flex: 1,
    justifyContent: 'center',
  },
  card: { backgroundColor: C.white, borderRadius: R.xl, padding: S.xl, width: 312 },
  title: { ...T.itemTitle, color: C.ink, textAlign: 'center' },
  warning: { ...T.caption, color: C.textSecondary, marginTop: S.sm, textAlign: 'center' },
  label: { ...T.caption, color: C.ink, marginTop: S.lg },
  input: {
    ...T.body,
    borderColor: C.borderStrong,
    borderRadius: R.md,
    borderWidth: 1,
    color: C.ink,
    height: 46,
    marginTop: S.sm,
    paddingHorizontal: S.md,
  },
  buttons: { flexDirection: 'row', flexWrap: 'wrap', gap: S.md, marginTop: S.xl },
  button: {
    alignItems: 'center',
    borderRadius: R.md,
    flexGrow: 1,
    height: 46,
    justifyContent: 'center',
    paddingHorizontal: S.md,
  },
  cancel: { backgroundColor: C.bgPage },
  confirm: { backgroundColor: C.danger },
  dimmed: { opacity: 0.4 },
  progress: { alignItems: 'center', gap: S.sm, paddingVertical: S.lg },
});
