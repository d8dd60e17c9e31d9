import { StyleSheet, View } from 'react-native';
import { AppText } from '@/components/ui/app-text';
import { Spinner } from '@/components/ui/spinner';
import { C, S, T } from '@/theme/tokens';

/** Covers the screen while an action runs, so that nothing else can be pressed. */
export function BusyOverlay({ text }: { text: string }) {
  return (
    <View style={styles.page}>
      <Spinner size="large" />
      <AppText role="status" style={styles.text}>
        {text}
      </AppText>
    </View>
  );
}

const styles = StyleSheet.create({
  page: {
    ...StyleSheet.absoluteFill,
    alignItems: 'center',
    backgroundColor: 'rgba(255, 255, 255, 0.88)',
    gap: S.lg,
    justifyContent: 'center',
  },
  text: { ...T.body, color: C.ink },
});
