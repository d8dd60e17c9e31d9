import { type ReactNode, useRef } from 'react';
import {
  Pressable,
  type StyleProp,
  StyleSheet,
  type TextInput,
  type TextInputProps,
  View,
  type ViewStyle,
} from 'react-native';
import { IconSearch14 } from '@/components/icons';
import { C, R, S } from '@/theme/tokens';
import { AppText, AppTextInput } from './app-text';
import { ClearButton } from './clear-button';

type PassedOn =
  'autoFocus' | 'onSubmitEditing' | 'returnKeyType' | 'onFocus' | 'readOnly' | 'tabIndex';

interface Props extends Pick<TextInputProps, PassedOn> {
  value: string;
  onChangeText?: (text: string) => void;
  /** Also the field's name for screen readers, unless `accessibilityLabel` is given. */
  placeholder: string;
  variant?: keyof typeof VARIANTS;
  style?: StyleProp<ViewStyle>;
  /** Shown at the end of the field while it is empty. */
  right?: ReactNode;
  accessibilityLabel?: string;
  /** Called when the user presses the clear button, instead of emptying the field. */
  onClear?: () => void;
}

const VARIANTS = {
  grey: { backgroundColor: C.dividerAlt, borderRadius: R.md },
  pill: { backgroundColor: C.white, borderRadius: R.xl },
};

export function SearchField({
  value,
  onChangeText,
  placeholder,
  variant = 'grey',
  style,
  right,
  accessibilityLabel = placeholder,
  onClear,
  ...inputProps
}: Props) {
  const input = useRef<TextInput>(null);
  return (
    <Pressable
      accessible={false}
      tabIndex={-1}
      onPress={() => input.current?.focus()}
      style={[styles.box, VARIANTS[variant], style]}
    >
      <IconSearch14 color={C.searchIcon} />
      <View style={styles.field}>
        {value === '' && (
          <AppText aria-hidden numberOfLines={1} style={styles.placeholder}>
            {placeholder}
          </AppText>
        )}
        <AppTextInput
          ref={input}
          aria-label={accessibilityLabel}
          autoCapitalize="none"
          autoCorrect={false}
          onChangeText={onChangeText}
          style={styles.input}
          value={value}
          {...inputProps}
        />
      </View>
      {value === '' ? right : <ClearButton onPress={onClear ?? (() => onChangeText?.(''))} />}
    </Pressable>
  );
}

const text = { fontSize: 15, lineHeight: 23 };

const styles = StyleSheet.create({
  box: {
    alignItems: 'center',
    cursor: 'auto',
    flexDirection: 'row',
    gap: S.sm,
    height: 40,
    paddingHorizontal: S.md,
  },
  field: { flex: 1, justifyContent: 'center', minWidth: 0 },
  placeholder: {
    ...text,
    color: C.textTertiary,
    left: 0,
    pointerEvents: 'none',
    position: 'absolute',
    right: 0,
  },
  input: { ...text, color: C.ink, padding: 0, textAlignVertical: 'center' },
});
