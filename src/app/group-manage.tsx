import { router } from 'expo-router';
import { useState } from 'react';
import { ScrollView, StyleSheet, View } from 'react-native';
import { AvatarButton } from '@/components/avatar/avatar-button';
import { GroupAvatar } from '@/components/avatar/group-avatar';
import { AvatarSource } from '@/components/groups/avatar-source';
import { useGroup } from '@/components/groups/hooks/use-group';
import { useGroupPicture } from '@/components/groups/hooks/use-group-picture';
import { useJoinApproval } from '@/components/groups/hooks/use-join-approval';
import { Toggle } from '@/components/groups/toggle';
import { IconChevronRight16 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { Screen, ScreenMessage } from '@/components/ui/screen';
import { SettingsCard, SettingsNote, SettingsRow } from '@/components/ui/settings-card';
import { Toast } from '@/components/ui/toast';
import { useDeadlineClock } from '@/hooks/use-deadline-clock';
import { useRouteConversation } from '@/hooks/use-route-conversation';
import { type ShowToast, useToast } from '@/hooks/use-toast';
import { useT } from '@/i18n/i18n';
import type { Conversation } from '@/services/chat/chat-records';
import { isMuteActive } from '@/services/groups/device-store/group-mute-rules';
import { muteSummary } from '@/services/groups/device-store/group-mute-texts';
import { displayName, useChatsLoaded } from '@/state/chats';
import { useGroupMembers, useMuteAllUntil } from '@/state/groups';
import { C, S, T } from '@/theme/tokens';

const TITLE = '编辑群组';

/** The settings that a group's owner can change for all members. */
export default function GroupManageScreen() {
  const conversation = useRouteConversation();
  const isLoaded = useChatsLoaded();
  if (conversation?.groupId) return <Manage key={conversation.id} conversation={conversation} />;
  return isLoaded ? <ScreenMessage title={TITLE}>群组不存在</ScreenMessage> : null;
}

function Manage({ conversation }: { conversation: Conversation }) {
  const { id } = conversation;
  const group = useGroup(conversation);
  const { groupId, isPrivate } = group;
  const [toast, showToast] = useToast();
  const picture = useGroupPicture(group, showToast);
  const [isChoosing, setChoosing] = useState(false);

  return (
    <View style={styles.page}>
      <Screen title={TITLE}>
        <ScrollView contentContainerStyle={styles.content}>
          <AvatarButton
            label="设置群头像"
            isBadgeLeft={isPrivate}
            onPress={() => setChoosing(true)}
          >
            <GroupAvatar groupId={groupId} size={84} isPrivacy={isPrivate} />
          </AvatarButton>
          <SettingsCard>
            <SettingsRow
              label="群名称"
              right={<NameValue name={displayName(conversation)} />}
              onPress={() => router.push({ pathname: '/group-rename', params: { id } })}
              last
            />
          </SettingsCard>
          {!isPrivate && <MemberRules id={id} groupId={groupId} showToast={showToast} />}
          <SettingsNote text="成员上限 500" />
        </ScrollView>
      </Screen>
      <AvatarSource
        isOpen={isChoosing}
        onClose={() => setChoosing(false)}
        seed={`did:grp:${groupId}`}
        onCamera={picture.takePicture}
        onChooseBuiltin={() =>
          router.push({ pathname: '/avatar-pick', params: { target: 'group', groupId } })
        }
        onPickAsset={picture.takeFile}
      />
      <Toast {...toast} />
    </View>
  );
}

const NameValue = ({ name }: { name: string }) => (
  <View style={styles.value}>
    <AppText raw numberOfLines={1} style={styles.name}>
      {name}
    </AppText>
    <IconChevronRight16 size={15} color={C.textSecondary} />
  </View>
);

interface RulesProps {
  id: string;
  groupId: string;
  showToast: ShowToast;
}

/** The rules for joining the group and for writing in it. */
function MemberRules({ id, groupId, showToast }: RulesProps) {
  const t = useT();
  const [asksOwner, setAsksOwner] = useJoinApproval(groupId, showToast);
  const muteAllUntil = useMuteAllUntil(groupId);
  const members = useGroupMembers(groupId).filter(({ status }) => status === 'active');
  const now = useDeadlineClock([muteAllUntil, ...members.map(({ muteUntil }) => muteUntil)]);
  const muted = members.filter(({ muteUntil }) => isMuteActive(muteUntil, now));
  return (
    <>
      <SettingsCard>
        <SettingsRow
          label="入群需我确认"
          right={
            <Toggle
              accessibilityLabel={t('入群需我确认')}
              value={asksOwner}
              onValueChange={setAsksOwner}
            />
          }
          last
        />
      </SettingsCard>
      <SettingsCard>
        <SettingsRow
          label="群禁言"
          value={muteSummary({ muteAllUntil, mutedMemberCount: muted.length, now })}
          chevron
          onPress={() => router.push({ pathname: '/group-mute', params: { id } })}
          last
        />
      </SettingsCard>
    </>
  );
}

const styles = StyleSheet.create({
  page: { flex: 1 },
  content: { gap: S.lg, padding: S.lg, paddingBottom: S.xxl },
  value: {
    alignItems: 'center',
    flexDirection: 'row',
    gap: 6,
    justifyContent: 'flex-end',
    maxWidth: '65%',
    paddingLeft: S.md,
  },
  name: { ...T.caption, color: C.textTertiary, flexShrink: 1 },
});
