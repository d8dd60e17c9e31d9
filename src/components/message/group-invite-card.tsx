import { StyleSheet, View } from 'react-native';
import { GroupAvatar } from '@/components/avatar/group-avatar';
import { AppText } from '@/components/ui/app-text';
import { useT } from '@/i18n/i18n';
import type { Did } from '@/lib/did';
import type { InviteCardPayload } from '@/services/chat/codecs/cards';
import { C, S } from '@/theme/tokens';
import { MessageCard } from './message-card';

interface Props {
  payload: InviteCardPayload;
  mine: boolean;
  msgId: string;
  peerDid?: Did;
}

/** An invitation to a group, which can't be accepted yet. */
export function GroupInviteCard({ payload: { gid, name, count, link }, mine }: Props) {
  const t = useT();
  const head = (
    <View style={styles.group}>
      <GroupAvatar groupId={gid} size={40} isPrivacy={!!link} />
      <View style={styles.lines}>
        <AppText raw numberOfLines={1} style={styles.name}>
          {name || t('群聊')}
        </AppText>
        <AppText raw numberOfLines={1} style={styles.sub}>
          {count > 0 ? t('{count} 名成员 · 群聊邀请', { count }) : t('群聊邀请')}
        </AppText>
      </View>
    </View>
  );
  return (
    <MessageCard mine={mine} head={head}>
      <AppText style={styles.note}>暂不可用</AppText>
    </MessageCard>
  );
}

const styles = StyleSheet.create({
  group: { alignItems: 'center', flexDirection: 'row', gap: 10 },
  lines: { flex: 1, gap: S.xs, minWidth: 0 },
  name: { color: C.ink, fontSize: 15, fontWeight: '500', lineHeight: 18 },
  sub: { color: C.textSecondary, fontSize: 12, lineHeight: 14.4 },
  note: { color: C.textTertiary, fontSize: 13, lineHeight: 15.6, textAlign: 'center' },
});
