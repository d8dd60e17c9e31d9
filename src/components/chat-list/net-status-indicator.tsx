import { type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { IconNetConnecting12 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { TurningBox } from '@/components/ui/turning-box';
import { useNetPhase } from '@/services/relay/lifecycle/use-net-phase';
import { C, S, T } from '@/theme/tokens';

const TURN_MS = 900;

/** Tells the user that the app isn't connected. */
export function NetStatusIndicator({ style }: { style?: StyleProp<ViewStyle> }) {
  const phase = useNetPhase();
  return (
    <View aria-live="polite" style={[styles.line, style]}>
      {phase === 'connecting' && (
        <TurningBox size={12} period={TURN_MS}>
          <IconNetConnecting12 />
        </TurningBox>
      )}
      {phase !== 'connected' && (
        <AppText numberOfLines={1} style={styles.text}>
          {phase === 'failed' ? '网络连接失败' : '网络连接中...'}
        </AppText>
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  line: {
    alignItems: 'center',
    flexDirection: 'row',
    gap: S.xs,
    justifyContent: 'center',
    pointerEvents: 'none',
  },
  text: { ...T.tiny, color: C.textSecondary, flexShrink: 1 },
});
