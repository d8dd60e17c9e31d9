import { router } from 'expo-router';
import { StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { GroupAvatar } from '@/components/avatar/group-avatar';
import type { GroupState } from '@/components/groups/hooks/use-group-conversation';
import { IconLock16 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { GlassSurface } from '@/components/ui/glass-surface';
import { BackButton } from '@/components/ui/nav-bar';
import { useLocale, useT } from '@/i18n/i18n';
import { formatGroupJoinPreviewMembers } from '@/lib/group-member-count';
import { goBack } from '@/navigation/go-back';
import { Pressable } from '@/platform/views/pressable';
import type { Conversation } from '@/services/chat/chat-records';
import { displayName, useTotalUnread } from '@/state/chats';
import { C, Glass, S } from '@/theme/tokens';

/** Height without the safe area above the header. */
export const GROUP_HEADER_H = 56;

interface Props {
  conversation: Conversation;
  group: GroupState;
}

export function GroupConversationHeader({ conversation, group }: Props) {
  const { groupId, isPrivate, memberCount } = group;
  const t = useT();
  const locale = useLocale();
  const { top } = useSafeAreaInsets();
  const name = displayName(conversation);
  const openInfo = () => router.push({ pathname: '/group-info', params: { id: conversation.id } });

  return (
    <GlassSurface {...Glass.chatHeader} style={{ paddingTop: top }}>
      <View style={styles.bar}>
        <BackButton onPress={goBack} unread={useTotalUnread()} />
        <Pressable role="button" onPress={openInfo} style={styles.texts}>
          <View style={styles.title}>
            {isPrivate && <IconLock16 color={C.inkAccent} />}
            <AppText raw role="heading" numberOfLines={1} style={styles.name}>
              {name}
            </AppText>
          </View>
          {memberCount > 0 && (
            <AppText raw numberOfLines={1} style={styles.count}>
              {formatGroupJoinPreviewMembers(memberCount, locale, t)}
            </AppText>
          )}
        </Pressable>
        <Pressable role="button" aria-label={t('群聊信息')} hitSlop={8} onPress={openInfo}>
          <GroupAvatar groupId={groupId} size={38} isPrivacy={isPrivate} />
        </Pressable>
      </View>
    </GlassSurface>
  );
}

const styles = StyleSheet.create({
  bar: {
    alignItems: 'center',
    flexDirection: 'row',
    height: GROUP_HEADER_H,
    paddingLeft: 6,
    paddingRight: S.lg,
  },
  texts: { flex: 1, gap: S.xxs, marginHorizontal: 10, minWidth: 0 },
  title: { alignItems: 'center', flexDirection: 'row', gap: S.xs },
  name: { color: C.ink, flexShrink: 1, fontSize: 17, fontWeight: '500', lineHeight: 20.4 },
  count: { color: C.textSecondary, fontSize: 12, lineHeight: 14.4 },
});
