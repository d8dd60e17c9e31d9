import { type ReactNode, useState } from 'react';
import { StyleSheet, type TextInputProps, View } from 'react-native';
import { C, R, S, T } from '@/theme/tokens';
import { AppTextInput } from './app-text';

type PassedOn = 'autoFocus' | 'editable' | 'maxLength' | 'onSubmitEditing' | 'returnKeyType';

interface Props extends Pick<TextInputProps, PassedOn> {
  value: string;
  onChangeText: (text: string) => void;
  /** Also the field's name for screen readers, unless `accessibilityLabel` is given. */
  placeholder: string;
  accessibilityLabel?: string;
  /** Shown at the end of the field, for example a counter. */
  right?: ReactNode;
}

/** A text field of one line, on a card of its own. */
export function TextField({
  placeholder,
  accessibilityLabel = placeholder,
  right,
  ...input
}: Props) {
  const [isFocused, setFocused] = useState(false);
  return (
    <View style={[styles.box, isFocused && styles.focused]}>
      <AppTextInput
        aria-label={accessibilityLabel}
        placeholder={placeholder}
        style={styles.input}
        {...input}
        onBlur={() => setFocused(false)}
        onFocus={() => setFocused(true)}
      />
      {right}
    </View>
  );
}

const styles = StyleSheet.create({
  box: {
    alignItems: 'center',
    backgroundColor: C.white,
    borderColor: C.white,
    borderRadius: R.lg,
    borderWidth: 1,
    flexDirection: 'row',
    gap: S.sm,
    height: 52,
    paddingHorizontal: S.lg,
  },
  focused: { borderColor: C.inkAccent },
  input: { ...T.body, color: C.ink, flex: 1, height: '100%', minWidth: 0, padding: 0 },
});
