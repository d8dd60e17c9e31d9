import { StyleSheet, View } from 'react-native';
import { Avatar } from '@/components/avatar/avatar';
import { AppText } from '@/components/ui/app-text';
import type { Did } from '@/lib/did';
import { CallColors, CallMetrics, CallType } from '@/theme/call-design';
import { S } from '@/theme/tokens';
import { callFont } from './call-font';

interface Props {
  did: Did;
  name: string;
  avatarRef: string | null | undefined;
  avatarUri?: string | null;
  /** What the call is doing, as a Chinese text that gets translated. */
  status?: string;
  /** Whether the call is connected. */
  active?: boolean;
}

/** The other person's picture and name, and the state of the call. */
export function CallHeaderInfo({ did, name, avatarRef, avatarUri, status, active = false }: Props) {
  return (
    <View style={styles.column}>
      <View style={[styles.ring, active && styles.raised]}>
        <Avatar did={did} uri={avatarUri} avatarRef={avatarRef} size={CallMetrics.avatarPhoto} />
      </View>
      <AppText raw numberOfLines={1} style={[styles.name, active && styles.activeName]}>
        {name}
      </AppText>
      {status && <AppText style={styles.status}>{status}</AppText>}
    </View>
  );
}

const styles = StyleSheet.create({
  column: { alignItems: 'center', paddingHorizontal: 20 },
  ring: {
    alignItems: 'center',
    backgroundColor: CallColors.avatarRing,
    borderRadius: CallMetrics.avatar / 2,
    height: CallMetrics.avatar,
    justifyContent: 'center',
    width: CallMetrics.avatar,
  },
  raised: { marginTop: -S.sm },
  name: {
    ...callFont(CallType.name),
    color: CallColors.text,
    marginTop: S.lg,
    maxWidth: '100%',
    textAlign: 'center',
  },
  activeName: { ...callFont(CallType.nameActive), marginTop: 10 },
  status: {
    ...callFont(CallType.status),
    color: CallColors.subText,
    marginTop: S.xs,
    textAlign: 'center',
  },
});
