import { Platform, StyleSheet, View } from 'react-native';
import { useT } from '@/i18n/i18n';

/**
 * The last thing in a window that one leaves by a press beside it: a screen reader can't press there,
 * and iPhones have no back button. Nobody else notices it.
 */
export function ReaderExit({ onPress }: { onPress?: () => void }) {
  const t = useT();
  if (Platform.OS !== 'ios' || !onPress) return null;
  return (
    <View
      accessible
      role="button"
      aria-label={t('关闭')}
      onAccessibilityTap={onPress}
      style={styles.exit}
    />
  );
}

const styles = StyleSheet.create({
  exit: { bottom: 0, height: 1, left: 0, pointerEvents: 'none', position: 'absolute', right: 0 },
});
