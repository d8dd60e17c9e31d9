import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { AppText } from '@/components/ui/app-text';
import { PrimaryButton } from '@/components/ui/primary-button';
import { C, S, T } from '@/theme/tokens';

interface Props {
  icon: ReactNode;
  message: string;
  subtitle?: string;
  /** The button's label. */
  cta?: string;
  onLogin: () => void;
}

/** Shows the result of a sign-in, with one button for the next step. */
export function IdentityExists({ icon, message, subtitle, cta = '登录', onLogin }: Props) {
  return (
    <View style={styles.page}>
      <View style={{ flex: 232 }} />
      {icon}
      <AppText role="heading" style={styles.message}>
        {message}
      </AppText>
      {subtitle && <AppText style={styles.subtitle}>{subtitle}</AppText>}
      <PrimaryButton label={cta} onPress={onLogin} height={50} fontSize={16} style={styles.cta} />
      <View style={{ flex: 350 }} />
    </View>
  );
}

const styles = StyleSheet.create({
  page: { alignItems: 'center', flex: 1, gap: S.sm, paddingHorizontal: S.xl },
  message: { ...T.titleSm, color: C.ink, marginTop: S.lg, textAlign: 'center' },
  subtitle: { ...T.caption, color: C.textSecondary, textAlign: 'center' },
  cta: { alignSelf: 'stretch', marginTop: S.lg },
});
