import type { ReactNode } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { AppText, AppTextInput } from '@/components/ui/app-text';
import { useT } from '@/i18n/i18n';
import { CallColors } from '@/theme/call-design';
import { FontFamily, R, S, T } from '@/theme/tokens';

export const Card = ({ title, children }: { title: string; children: ReactNode }) => (
  <View style={styles.card}>
    <AppText role="heading" style={styles.title}>
      {title}
    </AppText>
    {children}
  </View>
);

export const Note = ({ text }: { text: string }) => <AppText style={styles.note}>{text}</AppText>;

export const Fault = ({ text }: { text: string }) => (
  <AppText selectable style={[styles.note, styles.bad]}>
    {text}
  </AppText>
);

interface RowProps {
  label: string;
  value: string | number;
  bad?: boolean;
}

export const Row = ({ label, value, bad }: RowProps) => (
  <View style={styles.row}>
    <AppText style={styles.label}>{label}</AppText>
    <AppText numberOfLines={1} style={[styles.value, bad && styles.bad]}>
      {`${value}`}
    </AppText>
  </View>
);

interface FieldProps {
  label: string;
  value: string;
  onChangeText: (text: string) => void;
  placeholder: string;
}

export function Field({ label, ...input }: FieldProps) {
  const t = useT();
  return (
    <View style={styles.field}>
      <AppText style={styles.label}>{label}</AppText>
      <AppTextInput
        aria-label={t(label)}
        autoCapitalize="none"
        autoCorrect={false}
        placeholderTextColor={CallColors.subText}
        style={styles.input}
        {...input}
      />
    </View>
  );
}

interface ButtonProps {
  label: string;
  onPress: () => void;
  disabled?: boolean;
  danger?: boolean;
}

export const Btn = ({ label, onPress, disabled, danger }: ButtonProps) => (
  <Pressable
    role="button"
    disabled={disabled}
    onPress={onPress}
    style={[styles.button, danger && styles.danger, disabled && styles.disabled]}
  >
    <AppText style={styles.buttonLabel}>{label}</AppText>
  </Pressable>
);

const styles = StyleSheet.create({
  card: { backgroundColor: CallColors.bar, borderRadius: R.lg, gap: S.sm, padding: S.lg },
  title: { ...T.bodyMedium, color: CallColors.text },
  note: { ...T.tiny, color: CallColors.subText },
  bad: { color: CallColors.hangup },
  row: { flexDirection: 'row', gap: S.md, justifyContent: 'space-between' },
  label: { ...T.caption, color: CallColors.subText, flexShrink: 0 },
  value: { ...T.caption, color: CallColors.answer, flexShrink: 1 },
  field: { gap: S.xs },
  input: {
    ...T.caption,
    fontFamily: FontFamily.monoRegular,
    backgroundColor: CallColors.bg,
    borderRadius: R.sm,
    color: CallColors.text,
    padding: S.md,
  },
  button: { backgroundColor: CallColors.ctlBg, borderRadius: R.sm, padding: S.md },
  danger: { backgroundColor: '#5B1D1D' },
  disabled: { opacity: 0.4 },
  buttonLabel: { ...T.captionMedium, color: CallColors.text, textAlign: 'center' },
});
