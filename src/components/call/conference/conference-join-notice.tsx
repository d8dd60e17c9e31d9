import { StyleSheet, View } from 'react-native';
import { AppText } from '@/components/ui/app-text';
import type { ConferenceNotice } from '@/services/conference/conference-store';
import { ConfColors, ConfMetrics } from '@/theme/call-design';
import { R, S, T } from '@/theme/tokens';

/** Tells for a moment who has come or gone. */
export const ConferenceJoinNotice = ({ text, kind }: ConferenceNotice) => (
  <View style={styles.line}>
    <View style={styles.pill}>
      <AppText
        raw
        role="status"
        numberOfLines={1}
        style={[T.hint, { color: kind === 'joined' ? ConfColors.on : ConfColors.bg }]}
      >
        {text}
      </AppText>
    </View>
  </View>
);

const styles = StyleSheet.create({
  line: { alignItems: 'center', paddingHorizontal: ConfMetrics.padH, pointerEvents: 'none' },
  pill: {
    backgroundColor: ConfColors.text,
    borderRadius: R.pill,
    height: 28,
    justifyContent: 'center',
    maxWidth: '100%',
    paddingHorizontal: S.md,
  },
});
