import { useState } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { AppText, AppTextInput } from '@/components/ui/app-text';
import { ClearButton } from '@/components/ui/clear-button';
import { Screen } from '@/components/ui/screen';
import { SettingsNote } from '@/components/ui/settings-card';
import { TextButton } from '@/components/ui/text-button';
import { useBackPress } from '@/hooks/use-back-press';
import { useCover } from '@/hooks/use-cover';
import { useIsOpen } from '@/hooks/use-is-open';
import { useT } from '@/i18n/i18n';
import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import {
  CONTACT_REMARK_MAX_UNITS,
  identityFieldLength,
  limitIdentityField,
  limitIdentityFieldTyping,
} from '@/lib/identity-field';
import { removeContact, setContactRemark } from '@/state/contacts';
import { C, R, S, T } from '@/theme/tokens';

interface Props {
  did: Did;
  remark?: string;
  onClose: () => void;
  onSaved: () => void;
  onRemoved: () => void;
  onFailed: () => void;
}

/** A page above the profile for changing a contact's remark, or removing the contact. */
export function ContactRemarkEditor({ did, remark = '', onClose, onSaved, ...on }: Props) {
  const t = useT();
  const [text, setText] = useState(remark);
  const { isBusy, run } = useOneAtATime(on.onFailed);
  useBackPress(true, () => !isBusy && onClose());

  function save(): void {
    // Typing may exceed the limit, and so may a remark from another device. Such a remark is
    // shortened but not saved yet, so that the user sees what is left.
    if (identityFieldLength(text.trim()) > CONTACT_REMARK_MAX_UNITS) {
      setText(limitIdentityField(text, CONTACT_REMARK_MAX_UNITS));
    } else void run(() => setContactRemark(did, text), onSaved);
  }

  return (
    <View ref={useCover()} accessibilityViewIsModal style={styles.page}>
      <Screen
        title="备注名"
        left={<TextButton label="取消" color={C.textSlate} disabled={isBusy} onPress={onClose} />}
        right={<TextButton label="完成" disabled={isBusy} onPress={save} />}
      >
        <View style={styles.body}>
          <View style={styles.field}>
            <AppTextInput
              autoFocus
              aria-label={t('备注名')}
              placeholder="备注名"
              returnKeyType="done"
              onSubmitEditing={save}
              readOnly={isBusy}
              value={text}
              onChangeText={(next) =>
                setText(limitIdentityFieldTyping(text, next, CONTACT_REMARK_MAX_UNITS))
              }
              style={styles.input}
            />
            {text !== '' && !isBusy && <ClearButton onPress={() => setText('')} />}
          </View>
          <SettingsNote text="备注名仅自己可见" />
          <Pressable
            role="button"
            disabled={isBusy}
            onPress={() => run(() => removeContact(did), on.onRemoved)}
            style={({ pressed }) => [styles.remove, (pressed || isBusy) && styles.faded]}
          >
            <AppText style={styles.removeLabel}>从联系人移除</AppText>
          </Pressable>
        </View>
      </Screen>
    </View>
  );
}

/**
 * Saves the remark or removes the contact, one change at a time. If the page has been closed
 * meanwhile, a failure isn't reported.
 */
function useOneAtATime(onFailed: () => void) {
  const [isBusy, setBusy] = useState(false);
  const isOpen = useIsOpen();

  async function run(task: () => Promise<void>, onDone: () => void): Promise<void> {
    if (isBusy) return;
    setBusy(true);
    const isDone = await task().then(() => true, logFailure('[contacts] 联系人修改失败:'));
    if (!isOpen()) return;
    setBusy(false);
    if (isDone) onDone();
    else onFailed();
  }

  return { isBusy, run };
}

const styles = StyleSheet.create({
  page: { ...StyleSheet.absoluteFill, backgroundColor: C.bgPage },
  body: { paddingHorizontal: S.lg, paddingTop: S.sm },
  field: {
    alignItems: 'center',
    backgroundColor: C.white,
    borderRadius: R.lg,
    flexDirection: 'row',
    gap: S.sm,
    paddingHorizontal: S.lg,
  },
  input: { ...T.body, color: C.ink, flex: 1, height: 54 },
  remove: {
    alignItems: 'center',
    backgroundColor: C.white,
    borderRadius: R.lg,
    height: 54,
    justifyContent: 'center',
    marginTop: S.xl,
  },
  faded: { opacity: 0.6 },
  removeLabel: { ...T.body, color: C.danger },
});
