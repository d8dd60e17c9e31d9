import { StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { StateIllustration } from '@/components/ui/state-illustration';
import { ConfColors } from '@/theme/call-design';
import { STATE_ILLUSTRATION } from '@/theme/state-illustrations';
import { S } from '@/theme/tokens';

/**
 * Covers the app after a call has started it, or was answered outside of it, until the call itself
 * can be shown.
 */
export function CallConnecting() {
  const { top } = useSafeAreaInsets();
  return (
    <View role="status" style={[styles.page, { paddingTop: top }]}>
      <View style={styles.above} />
      <StateIllustration
        source={STATE_ILLUSTRATION.callConnecting}
        size={160}
        gap={S.lg}
        title="正在连接..."
        animateTitleDots
        titleStyle={styles.title}
      />
      <View style={styles.below} />
    </View>
  );
}

const styles = StyleSheet.create({
  page: { backgroundColor: ConfColors.bg, flex: 1 },
  above: { flex: 198 },
  below: { flex: 416 },
  title: { color: ConfColors.text, fontSize: 18, fontWeight: '700', lineHeight: 21.6 },
});
