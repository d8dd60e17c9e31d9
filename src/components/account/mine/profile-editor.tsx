import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { AppText, AppTextInput } from '@/components/ui/app-text';
import { Screen } from '@/components/ui/screen';
import { useBackPress } from '@/hooks/use-back-press';
import { useCover } from '@/hooks/use-cover';
import { USERNAME_MAX, type UsernameStatus, usernameStatus } from '@/lib/contacts/username-status';
import {
  identityFieldLength,
  limitIdentityField,
  limitIdentityFieldTyping,
  NICKNAME_MAX_UNITS,
} from '@/lib/identity-field';
import { Pressable } from '@/platform/views/pressable';
import { C, R, S, T } from '@/theme/tokens';

const TONES = { plain: C.textSecondary, good: C.success, bad: C.danger };
const NICKNAME_STATUS: UsernameStatus = { hint: '用于聊天显示', tone: 'plain', canSave: true };

interface Props {
  field: 'nickname' | 'username';
  /** The present name. A username comes without the at sign. */
  value: string;
  /** Saves the new name. If it was refused, resolves to the reason, which the page then shows. */
  onSave: (text: string) => Promise<string | undefined>;
  onClose: () => void;
}

/** A page above the profile for editing the nickname or the username. */
export function ProfileEditor({ field, value, onSave, onClose }: Props) {
  const [text, setText] = useState(value);
  const [refusal, setRefusal] = useState<string>();
  const [isSaving, setSaving] = useState(false);
  const page = useCover();
  useBackPress(true, onClose);

  const isUsername = field === 'username';
  const label = isUsername ? '用户名' : '昵称';
  const status = isUsername ? usernameStatus(text) : NICKNAME_STATUS;
  const { hint, tone } = refusal ? ({ hint: refusal, tone: 'bad' } as const) : status;
  const canSave = status.canSave && !isSaving;

  function type(next: string) {
    setRefusal(undefined);
    setText(isUsername ? next : limitIdentityFieldTyping(text, next, NICKNAME_MAX_UNITS));
  }

  async function save() {
    if (!canSave) return;
    // Typing may exceed the limit, as some keyboards need that to compose characters. Such a
    // nickname is shortened but not saved yet, so that the user sees what is left.
    if (!isUsername && identityFieldLength(text.trim()) > NICKNAME_MAX_UNITS) {
      return setText(limitIdentityField(text, NICKNAME_MAX_UNITS));
    }
    setSaving(true);
    setRefusal(await onSave(text.trim()));
    setSaving(false);
  }

  const confirm = (
    <Pressable role="button" disabled={!canSave} hitSlop={S.md} onPress={save}>
      <AppText style={[styles.confirm, !canSave && styles.dimmed]}>确认</AppText>
    </Pressable>
  );
  return (
    <View ref={page} accessibilityViewIsModal style={StyleSheet.absoluteFill}>
      <Screen
        title={isUsername ? '设置用户名' : '设置昵称'}
        background={C.bgPage}
        onBack={onClose}
        right={confirm}
      >
        <View style={styles.form}>
          <View style={[styles.box, tone !== 'plain' && { borderColor: TONES[tone] }]}>
            {isUsername && (
              <AppText raw style={styles.at}>
                @
              </AppText>
            )}
            <AppTextInput
              aria-label={label}
              autoCapitalize="none"
              autoCorrect={false}
              autoFocus
              // The keyboard stays open, because the user has to type another name if this one is
              // refused.
              blurOnSubmit={false}
              maxLength={isUsername ? USERNAME_MAX : undefined}
              onChangeText={type}
              onSubmitEditing={save}
              placeholder={label}
              returnKeyType="done"
              style={styles.input}
              value={text}
            />
          </View>
          <AppText role="status" style={[styles.hint, { color: TONES[tone] }]}>
            {hint}
          </AppText>
        </View>
      </Screen>
    </View>
  );
}

const styles = StyleSheet.create({
  confirm: { ...T.buttonText, color: C.inkAccent },
  dimmed: { color: C.textTertiary },
  form: { gap: S.sm, padding: S.lg },
  box: {
    alignItems: 'center',
    backgroundColor: C.white,
    borderColor: C.borderStrong,
    borderRadius: R.button,
    borderWidth: 1,
    flexDirection: 'row',
    gap: S.xxs,
    height: 52,
    paddingHorizontal: S.lg,
  },
  at: { ...T.body, color: C.textSecondary },
  input: { ...T.body, color: C.ink, flex: 1, height: '100%', minWidth: 0, padding: 0 },
  hint: { ...T.caption, marginHorizontal: S.xs },
});
