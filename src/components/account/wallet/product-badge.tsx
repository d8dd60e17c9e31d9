import { StyleSheet, View } from 'react-native';
import { AppText } from '@/components/ui/app-text';
import { C, FontFamily } from '@/theme/tokens';

/** Stands for this app beside a wallet, and on a payment code. */
export function ProductBadge({ size }: { size: number }) {
  const text = { fontSize: size / 2, lineHeight: size * 0.6 };
  return (
    <View style={[styles.disc, { borderRadius: size / 2, height: size, width: size }]}>
      <AppText raw style={[styles.letter, text]}>
        K
      </AppText>
    </View>
  );
}

const styles = StyleSheet.create({
  disc: { alignItems: 'center', backgroundColor: C.inkAccent, justifyContent: 'center' },
  letter: { color: C.white, fontFamily: FontFamily.bold },
});
