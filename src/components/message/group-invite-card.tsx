import { Pressable, StyleSheet, View } from 'react-native';
import { GroupAvatar } from '@/components/avatar/group-avatar';
import { AppText } from '@/components/ui/app-text';
import { useT } from '@/i18n/i18n';
import { C, R, S } from '@/theme/tokens';
import { formatInviteCardSubtitle } from './invite-card-rules';
import { MessageCard } from './message-card';
import { type InviteCardOptions, useInviteCard } from './use-invite-card';

export function GroupInviteCard(card: InviteCardOptions) {
  const { gid, name, count, link } = card.payload;
  const t = useT();
  const { look, busy, press } = useInviteCard(card);
  const head = (
    <View style={styles.group}>
      <GroupAvatar groupId={gid} size={40} isPrivacy={!!link} />
      <View style={styles.lines}>
        <AppText raw numberOfLines={1} style={styles.name}>
          {name || t('群聊')}
        </AppText>
        <AppText raw numberOfLines={1} style={styles.sub}>
          {formatInviteCardSubtitle(count, t)}
        </AppText>
      </View>
    </View>
  );
  const label = (
    <AppText numberOfLines={1} style={[styles[look.kind], { color: look.color }]}>
      {look.label}
    </AppText>
  );
  return (
    <MessageCard mine={card.mine} head={head}>
      {look.kind === 'note' ? (
        label
      ) : (
        <Pressable
          aria-label={t(look.label)}
          disabled={busy}
          onPress={press}
          role="button"
          style={({ pressed }) => [
            styles.frame,
            { backgroundColor: look.bg },
            pressed && styles.pressed,
          ]}
        >
          {label}
        </Pressable>
      )}
    </MessageCard>
  );
}

const styles = StyleSheet.create({
  group: { alignItems: 'center', flexDirection: 'row', gap: 10 },
  lines: { flex: 1, gap: S.xs, minWidth: 0 },
  name: { color: C.ink, fontSize: 15, fontWeight: '500', lineHeight: 18 },
  sub: { color: C.textSecondary, fontSize: 12, lineHeight: 14.4 },
  note: { fontSize: 13, lineHeight: 15.6, textAlign: 'center' },
  frame: { alignItems: 'center', borderRadius: R.md, height: 38, justifyContent: 'center' },
  button: { fontSize: 15, fontWeight: '500', lineHeight: 18 },
  pressed: { opacity: 0.85 },
});
