import { router } from 'expo-router';
import { useState } from 'react';
import { ScrollView, StyleSheet, View } from 'react-native';
import { AV_MENU_GAP, AvCallMenu } from '@/components/contacts/av-call-menu';
import { ConversationActions } from '@/components/contacts/conversation-actions';
import { GroupInfoCard } from '@/components/groups/group-info-card';
import { GroupInfoHeader } from '@/components/groups/group-info-header';
import { GroupInfoRow } from '@/components/groups/group-info-row';
import { useGroup } from '@/components/groups/hooks/use-group';
import { useGroupExit } from '@/components/groups/hooks/use-group-exit';
import { useGroupMeeting } from '@/components/groups/hooks/use-group-meeting';
import { useGroupRefresh } from '@/components/groups/hooks/use-group-refresh';
import { useJoinRequests } from '@/components/groups/hooks/use-join-requests';
import { useMemberCount } from '@/components/groups/hooks/use-member-count';
import { IconJoinRequest20 } from '@/components/icons';
import { ConfirmSheet } from '@/components/ui/confirm-sheet';
import { Screen, ScreenMessage } from '@/components/ui/screen';
import { SettingsCard } from '@/components/ui/settings-card';
import { TextButton } from '@/components/ui/text-button';
import { Toast } from '@/components/ui/toast';
import { usePageLayer } from '@/hooks/use-page-layer';
import { useRouteConversation } from '@/hooks/use-route-conversation';
import { useToast } from '@/hooks/use-toast';
import { useLocale, useT } from '@/i18n/i18n';
import { formatGroupJoinPreviewMembers } from '@/lib/group-member-count';
import { groupCapabilities } from '@/lib/groups/group-info-rules';
import type { Conversation } from '@/services/chat/chat-records';
import { displayName, useChatsLoaded } from '@/state/chats';
import { S } from '@/theme/tokens';

const TITLE = '群聊信息';

/**
 * The page of a group, with all actions for it. It can still be read after the user was removed or
 * the group was dissolved.
 */
export default function GroupInfoScreen() {
  const conversation = useRouteConversation();
  // A group that the user has just left stays visible until the page closes.
  const [shown, setShown] = useState(conversation);
  if (conversation && conversation !== shown) setShown(conversation);
  const isLoaded = useChatsLoaded();

  if (shown?.groupId) return <GroupInfo key={shown.id} conversation={shown} />;
  return isLoaded ? (
    <ScreenMessage title={TITLE}>群组不存在</ScreenMessage>
  ) : (
    <Screen title={TITLE} />
  );
}

function GroupInfo({ conversation }: { conversation: Conversation }) {
  const { id, kind } = conversation;
  const t = useT();
  const locale = useLocale();
  const group = useGroup(conversation);
  const { groupId, isPrivate, isReady, isMember, isOwner } = group;
  const count = useMemberCount(group);
  // The number of members is 0 until it is known, and "0 members" would be wrong.
  const members = count > 0 ? formatGroupJoinPreviewMembers(count, locale, t) : '';
  const asksOwner = isOwner && groupCapabilities(kind).joinApproval;
  const joinRequests = useJoinRequests(asksOwner ? groupId : '');
  const [toast, showToast] = useToast();
  const { exit, isBusy } = useGroupExit(group, showToast);
  const [isLeaving, setLeaving] = useState(false);
  const { layer, locate } = usePageLayer();
  const [callMenu, setCallMenu] = useState<{ top: number; left: number }>();
  const canMeet = isMember && groupCapabilities(kind).meeting;
  const startMeeting = useGroupMeeting(canMeet ? groupId : '', showToast);
  useGroupRefresh(isMember ? groupId : undefined, isPrivate);

  if (!isReady) return <Screen title={TITLE} />;
  const manage = () => router.push({ pathname: '/group-manage', params: { id } });
  const openCallMenu = (tile: View | null) =>
    locate(tile, ({ x, y, height }) => setCallMenu({ top: y + height + AV_MENU_GAP, left: x }));
  return (
    <View ref={layer} style={styles.page}>
      <Screen title={TITLE} right={isOwner && <TextButton label="编辑" onPress={manage} />}>
        <ScrollView contentContainerStyle={styles.content}>
          <GroupInfoHeader
            groupId={groupId}
            name={displayName(conversation)}
            isPrivate={isPrivate}
            members={isMember ? members : undefined}
          />
          {isMember && (
            <ConversationActions
              conversationId={id}
              onMessage={() => router.dismissTo({ pathname: '/group/[id]', params: { id } })}
              onCall={canMeet ? openCallMenu : undefined}
              onSearch={() => router.push({ pathname: '/group-search', params: { id } })}
              onMore={() => setLeaving(true)}
            />
          )}
          <GroupInfoCard conversation={conversation} group={group} members={members} />
          {asksOwner && joinRequests !== undefined && (
            <SettingsCard>
              <GroupInfoRow
                Icon={IconJoinRequest20}
                label="加入请求"
                sub="审批新成员入群"
                badge={joinRequests}
                onPress={() => router.push({ pathname: '/group-approvals', params: { id } })}
                isLast
              />
            </SettingsCard>
          )}
        </ScrollView>
      </Screen>
      <ConfirmSheet
        visible={isLeaving && isMember}
        tone="plain"
        confirmLabel={t(isBusy ? '处理中…' : isOwner ? '解散群组' : '退出群组')}
        onConfirm={() => exit().finally(() => setLeaving(false))}
        onCancel={() => isBusy || setLeaving(false)}
      />
      {callMenu && canMeet && (
        <AvCallMenu
          {...callMenu}
          onClose={() => setCallMenu(undefined)}
          onPick={(media) => {
            setCallMenu(undefined);
            void startMeeting(media);
          }}
        />
      )}
      <Toast {...toast} />
    </View>
  );
}

const styles = StyleSheet.create({
  page: { flex: 1 },
  content: { gap: S.lg, padding: S.lg, paddingBottom: S.xxl },
});
