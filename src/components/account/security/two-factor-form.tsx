import { Image, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { PasswordHintRow } from '@/components/account/password-hint-row';
import { PwField } from '@/components/account/pw-field';
import { IconAlert20 } from '@/components/icons';
import { AppText, AppTextInput } from '@/components/ui/app-text';
import { PrimaryButton } from '@/components/ui/primary-button';
import { KeyboardScrollView } from '@/platform/input/keyboard-area';
import { STATE_ILLUSTRATION } from '@/theme/state-illustrations';
import { C, R, S, T } from '@/theme/tokens';
import {
  HINT_MAX,
  isTwoFactorPassword,
  type TwoFactorMode,
  type useTwoFactorChange,
} from './use-two-factor-change';

const SUBMIT = { set: '创建密码', change: '确认', off: '关闭两步验证' };

interface Props extends ReturnType<typeof useTwoFactorChange> {
  mode: Exclude<TwoFactorMode, 'manage'>;
}

export function TwoFactorForm(props: Props) {
  const { mode, entry, notice, isCurrentWrong, canSubmit, type, submit, fetchHint } = props;
  const { bottom } = useSafeAreaInsets();
  return (
    <KeyboardScrollView contentContainerStyle={[styles.form, { paddingBottom: bottom + S.xl }]}>
      {mode === 'off' && (
        <Image
          source={STATE_ILLUSTRATION.twoFactorLogin}
          resizeMode="contain"
          style={styles.picture}
        />
      )}
      {notice !== '' && <AppText style={styles.notice}>{notice}</AppText>}
      {mode !== 'set' && (
        <Field problem={isCurrentWrong && '当前密码不正确'}>
          <PwField
            autoFocus
            value={entry.current}
            onChange={(current) => type({ current })}
            onSubmitEditing={mode === 'off' ? submit : undefined}
            placeholder="当前密码"
            invalid={isCurrentWrong}
          />
        </Field>
      )}
      {mode !== 'off' && <NewPassword {...props} />}
      <PrimaryButton
        label={SUBMIT[mode]}
        disabled={!canSubmit}
        variant={canSubmit ? 'solid' : 'muted'}
        onPress={submit}
      />
      {mode === 'off' && <PasswordHintRow onFetch={fetchHint} />}
    </KeyboardScrollView>
  );
}

function NewPassword({ mode, entry, type, submit }: Props) {
  const { password, confirmation, hint } = entry;
  const isDifferent = confirmation !== '' && confirmation !== password;
  return (
    <>
      <Field problem={/[^A-Za-z0-9]/.test(password) && '只能使用英文字母和数字'}>
        <PwField
          autoComplete="new-password"
          autoFocus={mode === 'set'}
          value={password}
          onChange={(next) => type({ password: next })}
          placeholder="新密码（6位以上）"
          invalid={password !== '' && !isTwoFactorPassword(password)}
        />
      </Field>
      <Field problem={isDifferent && '两次输入的密码不一致'}>
        <PwField
          autoComplete="new-password"
          value={confirmation}
          onChange={(next) => type({ confirmation: next })}
          placeholder="确认密码"
          invalid={isDifferent}
        />
      </Field>
      <AppTextInput
        aria-label="密码提示（如：生日…）"
        maxLength={HINT_MAX}
        onChangeText={(next) => type({ hint: next })}
        onSubmitEditing={submit}
        placeholder="密码提示（如：生日…）"
        style={styles.hint}
        value={hint}
      />
      <View style={styles.warning}>
        <IconAlert20 color={C.warning} />
        <View style={styles.warningTexts}>
          <AppText style={styles.warningTitle}>牢记此密码</AppText>
          <AppText style={styles.warningText}>丢失后无法找回，新设备无法登录。</AppText>
        </View>
      </View>
    </>
  );
}

interface FieldProps {
  problem: string | false;
  children: React.ReactNode;
}

const Field = ({ problem, children }: FieldProps) => (
  <View style={styles.field}>
    {children}
    {problem && (
      <AppText role="alert" style={styles.problem}>
        {problem}
      </AppText>
    )}
  </View>
);

const styles = StyleSheet.create({
  form: { gap: S.lg, padding: S.xl },
  picture: { alignSelf: 'center', height: 120, width: 120 },
  notice: { ...T.caption, color: C.danger },
  field: { gap: S.sm },
  problem: { ...T.caption, color: C.danger },
  hint: {
    ...T.body,
    backgroundColor: C.white,
    borderColor: C.borderStrong,
    borderRadius: R.button,
    borderWidth: 1,
    color: C.ink,
    height: 52,
    paddingHorizontal: S.lg,
  },
  warning: {
    backgroundColor: C.warningSurface,
    borderRadius: R.button,
    flexDirection: 'row',
    gap: S.md,
    padding: S.lg,
  },
  warningTexts: { flex: 1, gap: S.xs },
  warningTitle: { ...T.bodyMedium, color: C.warning },
  warningText: { ...T.caption, color: C.warning },
});
