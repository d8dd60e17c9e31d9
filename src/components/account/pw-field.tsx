import { type Ref, useState } from 'react';
import { StyleSheet, type TextInput, type TextInputProps, View } from 'react-native';
import { IconEye20, IconEyeOffPw20 } from '@/components/icons';
import { AppTextInput } from '@/components/ui/app-text';
import { useT } from '@/i18n/i18n';
import { Pressable } from '@/platform/views/pressable';
import { C, FontFamily, R, S, T } from '@/theme/tokens';

type PassedOn =
  'autoComplete' | 'autoFocus' | 'blurOnSubmit' | 'editable' | 'onSubmitEditing' | 'returnKeyType';

interface Props extends Pick<TextInputProps, PassedOn> {
  ref?: Ref<TextInput>;
  value: string;
  onChange: (text: string) => void;
  /** The placeholder is also the field's name for screen readers. */
  placeholder: string;
  invalid?: boolean;
  /** The border's colour while the field is invalid. */
  invalidColor?: string;
}

/** A password field with an eye button that shows what was typed. */
export function PwField({
  value,
  onChange,
  placeholder,
  invalid = false,
  invalidColor = C.danger,
  ...inputProps
}: Props) {
  const t = useT();
  const [isVisible, setVisible] = useState(false);
  const Eye = isVisible ? IconEye20 : IconEyeOffPw20;
  return (
    <View style={[styles.box, invalid && { borderColor: invalidColor }]}>
      <AppTextInput
        aria-label={placeholder}
        autoCapitalize="none"
        autoComplete="current-password"
        autoCorrect={false}
        onChangeText={onChange}
        placeholder={placeholder}
        secureTextEntry={!isVisible}
        // Some browsers send the text that they spell-check to a server.
        spellCheck={false}
        style={[styles.input, !isVisible && value !== '' && styles.hidden]}
        value={value}
        {...inputProps}
      />
      <Pressable
        role="button"
        aria-label={t(isVisible ? '隐藏密码' : '显示密码')}
        disabled={inputProps.editable === false}
        hitSlop={S.sm}
        onPress={() => setVisible(!isVisible)}
      >
        <Eye color={C.textTertiary} />
      </Pressable>
    </View>
  );
}

const styles = StyleSheet.create({
  box: {
    alignItems: 'center',
    backgroundColor: C.white,
    borderColor: C.borderStrong,
    borderRadius: R.button,
    borderWidth: 1,
    flexDirection: 'row',
    gap: S.md,
    height: 52,
    paddingHorizontal: S.lg,
  },
  input: { ...T.body, color: C.ink, flex: 1, height: '100%', minWidth: 0, padding: 0 },
  hidden: { fontFamily: FontFamily.pwMask },
});
