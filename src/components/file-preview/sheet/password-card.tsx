import { type RefObject, useRef, useState } from 'react';
import { Platform, Pressable, ScrollView, StyleSheet, TextInput, View } from 'react-native';
import { PwField } from '@/components/account/pw-field';
import type { PasswordPrompt } from '@/components/file-preview/preview-session';
import { AppText } from '@/components/ui/app-text';
import { ConfirmCardFrame } from '@/components/ui/confirm-dialog';
import { LoadingRing } from '@/components/ui/loading-ring';
import { C, S, T } from '@/theme/tokens';

interface Props {
  input: RefObject<TextInput | null>;
  prompt: PasswordPrompt;
  closing: boolean;
  /** Tries the typed password. Returns false if the preview doesn't wait for one any more. */
  onSubmit: (password: string) => boolean;
  onEdit: () => void;
  onCancel: () => void;
}

/** The card of one password prompt. After a wrong password it stays and keeps the typed text. */
export function PasswordCard({ input, prompt, closing, onSubmit, onEdit, onCancel }: Props) {
  const { domain, name, busy, error } = prompt;
  const [password, setPassword] = useState('');
  const body = useRef<ScrollView>(null);
  const isHeld = busy || closing;
  const canSubmit = !isHeld && password !== '';

  function edit(text: string): void {
    if (isHeld) return;
    setPassword(text);
    onEdit();
  }

  return (
    <ConfirmCardFrame style={styles.card} contentStyle={styles.content}>
      <ScrollView
        ref={body}
        bounces={false}
        contentContainerStyle={styles.body}
        keyboardShouldPersistTaps="handled"
        // Keeps the text field and its error message visible above the keyboard.
        onContentSizeChange={() => body.current?.scrollToEnd({ animated: false })}
        onLayout={() => body.current?.scrollToEnd({ animated: false })}
        style={styles.scroll}
      >
        <AppText role="heading" style={styles.title}>
          {domain.kind === 'archive' ? '输入压缩包密码' : '输入文档密码'}
        </AppText>
        <AppText raw numberOfLines={2} style={styles.name}>
          {name}
        </AppText>
        {Platform.OS === 'web' && (
          // Browsers ignore "off" for passwords. Without an account name of its own, the document's
          // password would replace the saved one of the two-step verification.
          <TextInput autoComplete="username" style={styles.account} value={name} />
        )}
        <View style={busy && styles.busy}>
          <PwField
            ref={input}
            autoComplete="off"
            blurOnSubmit={false}
            editable={!isHeld}
            invalid={error}
            onChange={edit}
            onSubmitEditing={() => canSubmit && onSubmit(password)}
            placeholder="密码"
            returnKeyType="done"
            value={password}
          />
        </View>
        {error && (
          <AppText role="status" style={styles.error}>
            密码错误，请重试
          </AppText>
        )}
      </ScrollView>
      <View style={styles.actions}>
        <Pressable role="button" disabled={closing} onPress={onCancel} style={styles.action}>
          <AppText style={[styles.label, { color: C.textSecondary }]}>取消</AppText>
        </Pressable>
        <View style={styles.line} />
        <Pressable
          role="button"
          aria-busy={busy}
          disabled={!canSubmit}
          onPress={() => onSubmit(password)}
          style={styles.action}
        >
          {busy && <LoadingRing size={16} color={C.textSecondary} />}
          <AppText style={[styles.label, { color: canSubmit ? C.inkAccent : C.textTertiary }]}>
            {busy ? '处理中…' : '打开'}
          </AppText>
        </Pressable>
      </View>
    </ConfirmCardFrame>
  );
}

const styles = StyleSheet.create({
  card: { flexShrink: 1, width: '100%' },
  content: { flexShrink: 1 },
  scroll: { flexGrow: 0, flexShrink: 1 },
  body: { gap: S.md, padding: S.xl },
  title: { ...T.itemTitle, color: C.ink, textAlign: 'center' },
  name: { ...T.caption, color: C.textSecondary, textAlign: 'center' },
  account: { display: 'none' },
  busy: { opacity: 0.6 },
  error: { ...T.caption, color: C.danger },
  actions: {
    borderTopColor: C.divider,
    borderTopWidth: 1,
    flexDirection: 'row',
    flexShrink: 0,
    minHeight: 52,
  },
  line: { backgroundColor: C.divider, width: 1 },
  action: {
    alignItems: 'center',
    flex: 1,
    flexDirection: 'row',
    gap: S.xs,
    justifyContent: 'center',
  },
  label: T.buttonText,
});
