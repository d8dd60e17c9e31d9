import { StyleSheet, View } from 'react-native';
import { AppText } from '@/components/ui/app-text';
import type { ConferenceNotice } from '@/services/conference/conference-store';
import { ConfColors, ConfMetrics } from '@/theme/call-design';
import { R, S, T } from '@/theme/tokens';

/**
 * A short notice that somebody has joined or left, or that the host has muted or unmuted this user.
 */
export const ConferenceJoinNotice = ({ text, kind }: ConferenceNotice) => (
  <View style={styles.line}>
    <View style={styles.pill}>
      <AppText
        raw
        role="status"
        numberOfLines={2}
        style={[styles.text, { color: kind === 'joined' ? ConfColors.on : ConfColors.bg }]}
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
    minHeight: 28,
    justifyContent: 'center',
    maxWidth: '100%',
    paddingHorizontal: S.md,
    paddingVertical: S.xs,
  },
  text: { ...T.hint, textAlign: 'center' },
});
