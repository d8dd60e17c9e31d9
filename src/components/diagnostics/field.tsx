import { StyleSheet, View } from 'react-native';
import { AppText } from '@/components/ui/app-text';
import { C, FontFamily, S } from '@/theme/tokens';

/** A labelled value that can be copied. */
export const Field = ({ label, value }: { label: string; value: string }) => (
  <View style={styles.field}>
    <AppText style={styles.label}>{label}</AppText>
    <AppText raw selectable style={styles.value}>
      {value}
    </AppText>
  </View>
);

const styles = StyleSheet.create({
  field: { gap: S.xs },
  label: { color: C.textSecondary, fontSize: 11.5, fontWeight: '600', lineHeight: 15 },
  value: { color: C.ink, fontFamily: FontFamily.monoRegular, fontSize: 12, lineHeight: 18 },
});
