import type { ReactNode } from 'react';
import { type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { AppText } from '@/components/ui/app-text';
import { C, FontFamily, S } from '@/theme/tokens';

export const PAY_CARD_W = 335;

const CHIPS = {
  normal: { color: C.inkAccent, backgroundColor: C.bgPage },
  warn: { color: C.warning, backgroundColor: C.warningSurface },
} as const;

interface CardProps {
  children: ReactNode;
  style?: StyleProp<ViewStyle>;
}

/** A card with details of a payment, such as its network and addresses. */
export function PayInfoCard({ children, style }: CardProps) {
  return <View style={[styles.card, style]}>{children}</View>;
}

interface NetworkRowProps {
  label?: string;
  value: string;
  tone?: 'warn';
}

export function PayNetworkRow({ label = '网络', value, tone }: NetworkRowProps) {
  const { color, backgroundColor } = CHIPS[tone ?? 'normal'];
  return (
    <View style={styles.networkRow}>
      <AppText style={styles.networkLabel}>{label}</AppText>
      <View style={[styles.chip, { backgroundColor }]}>
        <AppText numberOfLines={1} style={[styles.mono, { color }]}>
          {value}
        </AppText>
      </View>
    </View>
  );
}

export function PayDivider() {
  return <View style={styles.divider} />;
}

interface ValueRowProps {
  label: string;
  /** An address or a hash. The user can select it. */
  value: string;
  singleLine?: boolean;
}

export function PayValueRow({ label, value, singleLine = false }: ValueRowProps) {
  return (
    <View style={styles.valueRow}>
      <AppText style={styles.valueLabel}>{label}</AppText>
      <AppText
        raw
        selectable
        numberOfLines={singleLine ? 1 : undefined}
        style={[styles.mono, styles.value]}
      >
        {value}
      </AppText>
    </View>
  );
}

const styles = StyleSheet.create({
  card: { backgroundColor: C.white, borderRadius: 16, overflow: 'hidden', width: PAY_CARD_W },
  networkRow: {
    alignItems: 'center',
    flexDirection: 'row',
    gap: S.md,
    height: 49,
    justifyContent: 'space-between',
    paddingHorizontal: S.lg,
  },
  networkLabel: { color: C.textSecondary, fontSize: 13, lineHeight: 18 },
  chip: { borderRadius: 10, flexShrink: 1, paddingHorizontal: 10, paddingVertical: S.xs },
  mono: { fontFamily: FontFamily.monoMedium, fontSize: 13, lineHeight: 18 },
  divider: { backgroundColor: C.divider, height: 1, marginHorizontal: S.lg },
  valueRow: { gap: S.xs, paddingHorizontal: S.lg, paddingVertical: S.md },
  valueLabel: { color: C.textSecondary, fontSize: 12, lineHeight: 14.4 },
  value: { color: C.ink },
});
