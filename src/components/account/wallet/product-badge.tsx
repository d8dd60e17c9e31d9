import { StyleSheet, View } from 'react-native';
import { AppText } from '@/components/ui/app-text';
import { C, FontFamily } from '@/theme/tokens';

/** This app's logo, shown beside a wallet's logo and on payment codes. */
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
