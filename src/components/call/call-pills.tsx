import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { IconCallMuteBadge14 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { CallText } from '@/services/call/view/call-texts';
import { CallColors, CallMetrics, CallType } from '@/theme/call-design';
import { R, S } from '@/theme/tokens';
import { callFont } from './call-font';

/** Says that somebody's connection is lost or weak. */
export const CallReconnectPill = ({ text = CallText.reconnecting }: { text?: string }) => (
  <Centred>
    <View style={[styles.pill, styles.reconnect]}>
      <View style={styles.dot} />
      <AppText role="status" numberOfLines={1} style={styles.reconnectText}>
        {text}
      </AppText>
    </View>
  </Centred>
);

/** A short hint that a microphone is off. */
export const CallHintPill = ({ text }: { text: string }) => (
  <Centred>
    <View style={[styles.pill, styles.hint]}>
      <IconCallMuteBadge14 size={CallMetrics.pill.icon} color={CallColors.white} />
      <AppText role="status" numberOfLines={1} style={styles.hintText}>
        {text}
      </AppText>
    </View>
  </Centred>
);

const Centred = ({ children }: { children: ReactNode }) => (
  <View style={styles.line}>{children}</View>
);

const styles = StyleSheet.create({
  line: { alignItems: 'center', pointerEvents: 'none' },
  pill: { alignItems: 'center', borderRadius: R.pill, flexDirection: 'row', maxWidth: '100%' },
  reconnect: {
    backgroundColor: CallColors.reconnectBg,
    gap: S.sm,
    height: CallMetrics.reconnect.height,
    paddingHorizontal: CallMetrics.reconnect.padH,
  },
  dot: {
    backgroundColor: CallColors.reconnectDot,
    borderRadius: CallMetrics.reconnect.dot / 2,
    height: CallMetrics.reconnect.dot,
    width: CallMetrics.reconnect.dot,
  },
  reconnectText: { ...callFont(CallType.reconnect), color: CallColors.reconnectText },
  hint: {
    backgroundColor: CallColors.pill,
    gap: CallMetrics.pill.gap,
    height: CallMetrics.pill.height,
    paddingHorizontal: CallMetrics.pill.padH,
  },
  hintText: { ...callFont(CallType.pill), color: CallColors.white },
});
