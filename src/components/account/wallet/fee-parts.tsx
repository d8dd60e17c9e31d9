import type { ReactNode } from 'react';
import { ScrollView, StyleSheet, View } from 'react-native';
import { PayDivider, PayInfoCard, PayNetworkRow } from '@/components/payment/pay-info-card';
import { AppText } from '@/components/ui/app-text';
import { C, FontFamily, S, T } from '@/theme/tokens';
import type { useRegistrationFee } from './use-registration-fee';

/** What the page with the registration fee and the one that confirms its payment both need. */
export interface FeeProps {
  fee: ReturnType<typeof useRegistrationFee>;
  /** The displayed name of the blockchain on which the fee is paid. */
  network: string;
  payer: string;
  onBack: () => void;
}

/** The gap between the parts of a page. */
export const FEE_GAP = S.md;

/** Shown in place of a value that isn't known yet. */
export const NONE = '—';

export const FeeBody = ({ children }: { children: ReactNode }) => (
  <ScrollView contentContainerStyle={styles.body}>{children}</ScrollView>
);

export function FeeAmount({ color = C.ink }: { color?: string }) {
  return (
    <View style={styles.fee}>
      <AppText raw style={[styles.amount, { color }]}>
        0.1
      </AppText>
      <AppText raw style={[styles.unit, { color }]}>
        USDT
      </AppText>
    </View>
  );
}

export function FeeCard({ network, children }: { network: string; children: ReactNode }) {
  return (
    <PayInfoCard style={styles.card}>
      <PayNetworkRow value={network} />
      <PayDivider />
      {children}
    </PayInfoCard>
  );
}

const styles = StyleSheet.create({
  body: { alignItems: 'center', gap: FEE_GAP, paddingBottom: S.md, paddingHorizontal: S.md },
  fee: { alignItems: 'baseline', flexDirection: 'row', gap: S.sm },
  amount: { fontFamily: FontFamily.bold, fontSize: 40, lineHeight: 48 },
  unit: T.itemTitle,
  // The card with the payment's details needs a border, because the page behind it is white too.
  card: { borderColor: C.borderStrong, borderWidth: 1 },
});
