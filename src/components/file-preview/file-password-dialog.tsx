import { useEffect, useRef } from 'react';
import { StyleSheet, type TextInput, View } from 'react-native';
import { useCover } from '@/hooks/use-cover';
import { useLasting } from '@/lib/use-lasting';
import { appState } from '@/platform/app-state';
import { keyboard } from '@/platform/input/keyboard';
import type { PasswordPrompt } from './preview-session';
import { PasswordCard } from './sheet/password-card';
import { PasswordViewport, type PasswordViewportProps } from './sheet/password-viewport';

interface Props extends Omit<PasswordViewportProps, 'children'> {
  prompt: PasswordPrompt;
  /** Tries the typed password. Returns false if the preview doesn't wait for one any more. */
  onSubmit: (promptId: number, password: string) => boolean;
  onEdit: (promptId: number) => void;
  onCancel: () => void;
}

/**
 * Asks for a file's password, above its preview. The keyboard opens as soon as the user can type.
 */
export function FilePasswordDialog({ prompt, onSubmit, onEdit, onCancel, ...viewport }: Props) {
  const { id, busy } = prompt;
  const { closing } = viewport;
  const cover = useCover();
  const input = useRef<TextInput>(null);
  /** Whether the keyboard is closing. It can only open again once it has closed. */
  const isKeyboardLeaving = useRef(false);

  const { focus } = useLasting({
    focus() {
      if (!busy && !closing && appState.current === 'active') input.current?.focus();
    },
  });

  useEffect(
    () =>
      keyboard.on('didHide', () => {
        if (!isKeyboardLeaving.current) return;
        isKeyboardLeaving.current = false;
        focus();
      }),
    [focus],
  );

  // Opens the keyboard for typing, and closes it while the password is tried. Depends on `id`,
  // because each new prompt has a text field of its own.
  useEffect(() => {
    if (closing) {
      isKeyboardLeaving.current = false;
      return input.current?.blur();
    }
    if (busy) {
      if (keyboard.isVisible()) isKeyboardLeaving.current = true;
      return keyboard.dismiss();
    }
    if (isKeyboardLeaving.current) return;
    const frame = requestAnimationFrame(focus);
    return () => cancelAnimationFrame(frame);
  }, [id, busy, closing, focus]);

  return (
    <View
      ref={cover}
      role="dialog"
      aria-modal
      aria-label={prompt.name}
      accessibilityViewIsModal
      style={styles.layer}
    >
      <PasswordViewport {...viewport}>
        <PasswordCard
          key={id}
          {...{ input, prompt, closing, onCancel }}
          onSubmit={(password) => onSubmit(id, password)}
          onEdit={() => onEdit(id)}
        />
      </PasswordViewport>
    </View>
  );
}

const styles = StyleSheet.create({
  layer: { ...StyleSheet.absoluteFill, backgroundColor: 'rgba(0,0,0,0.40)', zIndex: 10 },
});
