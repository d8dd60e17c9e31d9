import { useEffect, useRef, useState } from 'react';
import { Image, ScrollView, StyleSheet, type TextInput, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { AppText } from '@/components/ui/app-text';
import { LoadingDots } from '@/components/ui/loading-dots';
import { PageModal } from '@/components/ui/page-modal';
import { PrimaryButton } from '@/components/ui/primary-button';
import { useT } from '@/i18n/i18n';
import { hs } from '@/theme/layout';
import { STATE_ILLUSTRATION } from '@/theme/state-illustrations';
import { C, S, T } from '@/theme/tokens';
import { PasswordHintRow } from './password-hint-row';
import { PwField } from './pw-field';
import { StepHeader } from './step-header';

const ART_H = hs(95);
const ART_BAND_H = hs(120);
const ART_RATIO = 569 / 740;
const BUTTON_H = 50;
const WRONG = '#F59E0B';

export interface TwoFactorPromptProps {
  visible: boolean;
  /** Whether the action that needs the password is running. */
  busy: boolean;
  /** Whether the last password was wrong. */
  error: boolean;
  onSubmit: (password: string) => void;
  onCancel: () => void;
  submitLabel?: string;
  busyLabel?: string;
  /**
   * Fetches the hint that the user has set for the password. If this function is missing, the
   * prompt offers no hint.
   */
  onFetchHint?: () => Promise<string | null | undefined>;
}

/**
 * Asks for the two-step password of an identity, and leaves the use of the password to the caller.
 */
export function TwoFactorPrompt({
  visible,
  busy,
  error,
  onSubmit,
  onCancel,
  submitLabel = '登录',
  busyLabel,
  onFetchHint,
}: TwoFactorPromptProps) {
  const t = useT();
  const { top } = useSafeAreaInsets();
  const [password, setPassword] = useState('');
  const canSubmit = password !== '' && !busy;
  const field = useRef<TextInput>(null);
  const [isShown, setShown] = useState(false);

  // The field gets the focus only once this window is shown: until then, browsers keep the focus in
  // the window below.
  useEffect(() => {
    if (isShown) field.current?.focus();
  }, [isShown]);

  // Submitting the wrong password closed the keyboard, so the field gets the focus again.
  useEffect(() => {
    if (error && !busy) field.current?.focus();
  }, [error, busy]);

  function submit() {
    if (canSubmit) onSubmit(password);
  }

  return (
    <PageModal
      aria-label="两步验证"
      animationType="slide"
      onRequestClose={onCancel}
      onShow={() => setShown(true)}
      onDismiss={() => setShown(false)}
      visible={visible}
    >
      <View style={[styles.page, { paddingTop: top }]}>
        <StepHeader title="两步验证" onBack={onCancel} isBackDisabled={busy} />
        <ScrollView contentContainerStyle={styles.content} keyboardShouldPersistTaps="handled">
          <View style={styles.artBand}>
            <Image source={STATE_ILLUSTRATION.twoFactorLogin} style={styles.art} />
          </View>
          <View style={styles.field}>
            <PwField
              ref={field}
              autoFocus
              editable={!busy}
              invalid={error}
              invalidColor={WRONG}
              onChange={setPassword}
              onSubmitEditing={submit}
              placeholder="输入密码"
              value={password}
            />
            {error && (
              <AppText role="alert" style={styles.wrong}>
                密码错误
              </AppText>
            )}
          </View>
          {busy && !busyLabel ? (
            <View role="button" aria-disabled aria-label={t('登录中…')} style={styles.busy}>
              <LoadingDots text={t('登录中…')} style={styles.busyText} />
            </View>
          ) : (
            <PrimaryButton
              label={(busy && busyLabel) || submitLabel}
              disabled={!canSubmit}
              variant={canSubmit ? 'solid' : 'muted'}
              onPress={submit}
              height={BUTTON_H}
            />
          )}
          {onFetchHint && <PasswordHintRow onFetch={onFetchHint} />}
        </ScrollView>
      </View>
    </PageModal>
  );
}

const styles = StyleSheet.create({
  page: { backgroundColor: C.bgPage, flex: 1 },
  content: { gap: S.lg, padding: S.xl },
  artBand: { alignItems: 'center', height: ART_BAND_H, justifyContent: 'center' },
  art: { height: ART_H, width: ART_H * ART_RATIO },
  field: { gap: S.sm },
  wrong: { ...T.caption, color: WRONG },
  busy: {
    alignItems: 'center',
    backgroundColor: C.borderStrong,
    borderRadius: 14,
    height: BUTTON_H,
    justifyContent: 'center',
  },
  busyText: { ...T.buttonText, color: C.textTertiary },
});
