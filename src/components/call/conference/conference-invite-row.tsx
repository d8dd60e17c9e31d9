import { Pressable, StyleSheet } from 'react-native';
import { Avatar } from '@/components/avatar/avatar';
import { AppText } from '@/components/ui/app-text';
import { TwoLines } from '@/components/ui/two-lines';
import { usePersonAvatar } from '@/hooks/use-person';
import { useT } from '@/i18n/i18n';
import { ConfColors, ConfMetrics } from '@/theme/call-design';
import { S } from '@/theme/tokens';
import type { Invitee } from './hooks/use-conference-invitees';

interface Props {
  invitee: Invitee;
  invited: boolean;
  /** The row's label for screen readers. */
  label?: string;
  onPress: () => void;
}

export function ConferenceInviteRow({ invitee, invited, label = '邀请 {name}', onPress }: Props) {
  const { did, name, sub } = invitee;
  const t = useT();
  const avatar = usePersonAvatar(did);
  return (
    <Pressable
      role="button"
      aria-label={t(label, { name })}
      disabled={invited}
      onPress={onPress}
      style={({ pressed }) => [styles.row, pressed && styles.pressed]}
    >
      <Avatar {...avatar} size={ConfMetrics.avatar} />
      <TwoLines title={name} sub={sub} titleStyle={styles.name} subStyle={styles.sub} />
      {invited && <AppText style={styles.sub}>已邀请</AppText>}
    </Pressable>
  );
}

const styles = StyleSheet.create({
  row: {
    alignItems: 'center',
    flexDirection: 'row',
    gap: ConfMetrics.rowAvatarGap,
    paddingHorizontal: ConfMetrics.padH,
    paddingVertical: S.sm,
  },
  pressed: { backgroundColor: ConfColors.card },
  name: {
    color: ConfColors.text,
    fontSize: ConfMetrics.rowName.size,
    fontWeight: '600',
    lineHeight: ConfMetrics.rowName.lh,
  },
  sub: {
    color: ConfColors.subText,
    fontSize: ConfMetrics.rowSub.size,
    lineHeight: ConfMetrics.rowSub.lh,
  },
});
