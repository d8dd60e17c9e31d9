import { Platform, StyleSheet, View } from 'react-native';
import { useT } from '@/i18n/i18n';

/**
 * A close button that only screen readers find. Other users close such a window by a press beside
 * it, which a screen reader can't do, and iPhones have no back button.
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
