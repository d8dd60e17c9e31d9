import { router } from 'expo-router';
import { useState } from 'react';
import { ScrollView, StyleSheet, View } from 'react-native';
import { changeFailure } from '@/components/groups/change-failure';
import { type Group, useGroup } from '@/components/groups/hooks/use-group';
import { MutedRow } from '@/components/groups/manage/muted-row';
import { Toggle } from '@/components/groups/toggle';
import { IconPlusThin16 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { Boundary } from '@/components/ui/boundary';
import { ConfirmDialog } from '@/components/ui/confirm-dialog';
import { EmptyHint } from '@/components/ui/empty-hint';
import { Screen, ScreenMessageText } from '@/components/ui/screen';
import { SettingsCard, SettingsNote, SettingsRow } from '@/components/ui/settings-card';
import { useDeadlineClock } from '@/hooks/use-deadline-clock';
import { useFailureNotice } from '@/hooks/use-failure-notice';
import { useRouteConversation } from '@/hooks/use-route-conversation';
import { useT } from '@/i18n/i18n';
import { messageOf } from '@/lib/errors';
import { isMuteActive, PERMANENT_UNTIL } from '@/services/groups/device-store/group-mute-rules';
import { setGroupMuteAll, setGroupMuteMember } from '@/services/groups/normal/normal-group-service';
import { useGroupMembers, useMuteAllUntil } from '@/state/groups';
import { C, S, T } from '@/theme/tokens';

/** Lets a group's owner mute everybody at once, and unmute single members. */
export default function GroupMuteScreen() {
  const conversation = useRouteConversation();
  const group = useGroup(conversation);
  const refusal = refusalFor(group);
  return (
    <Screen title="群禁言">
      {!group.isReady ? null : refusal ? (
        <ScreenMessageText>{refusal}</ScreenMessageText>
      ) : (
        <Mutes id={conversation?.id ?? ''} groupId={group.groupId} />
      )}
    </Screen>
  );
}

function refusalFor({ isPrivate, groupId, isOwner }: Group): string | null {
  if (isPrivate) return '隐私群不支持群禁言';
  if (!groupId) return '群组不存在';
  return isOwner ? null : '只有群主可以设置群禁言';
}

function Mutes({ id, groupId }: { id: string; groupId: string }) {
  const t = useT();
  const muteAllUntil = useMuteAllUntil(groupId);
  const members = useGroupMembers(groupId).filter(({ status }) => status === 'active');
  const now = useDeadlineClock([muteAllUntil, ...members.map(({ muteUntil }) => muteUntil)]);
  const muted = members.filter(({ muteUntil }) => isMuteActive(muteUntil, now));
  const { isBusy, failure, run } = useOneAtATime();
  const [isAsking, setAsking] = useState(false);

  return (
    <ScrollView contentContainerStyle={styles.content}>
      <View>
        <SettingsCard>
          <SettingsRow
            label="全员禁言"
            right={
              <Toggle
                accessibilityLabel={t('全员禁言')}
                disabled={isBusy}
                value={isMuteActive(muteAllUntil, now)}
                onValueChange={(on) =>
                  on ? setAsking(true) : run(() => setGroupMuteAll(groupId, 0))
                }
              />
            }
            last
          />
        </SettingsCard>
        <SettingsNote text="开启后仅群主可发言" />
      </View>
      {failure && (
        <AppText role="alert" style={styles.failure}>
          {failure}
        </AppText>
      )}
      <AppText role="heading" style={styles.title}>
        被禁言成员
      </AppText>
      <SettingsCard>
        {muted.map((member, index) => (
          <Boundary key={member.memberRef} value={member}>
            <MutedRow
              member={member}
              isFirst={index === 0}
              isBusy={isBusy}
              onUnmute={() => run(() => setGroupMuteMember(groupId, member.memberRef, 0))}
            />
          </Boundary>
        ))}
        {muted.length === 0 && <EmptyHint style={styles.nobody}>暂无被禁言成员</EmptyHint>}
      </SettingsCard>
      <SettingsCard>
        <SettingsRow
          label="添加禁言成员"
          right={<IconPlusThin16 color={C.inkAccent} />}
          onPress={() => router.push({ pathname: '/group-mute-pick', params: { id } })}
          last
        />
      </SettingsCard>
      <ConfirmDialog
        visible={isAsking}
        title="开启禁言"
        message="开启后仅群主可发言"
        confirmLabel="确定"
        cancelLabel="取消"
        onConfirm={() => {
          setAsking(false);
          void run(() => setGroupMuteAll(groupId, PERMANENT_UNTIL));
        }}
        onCancel={() => setAsking(false)}
      />
    </ScrollView>
  );
}

/** Makes one change at a time. The controls are disabled until the server has answered. */
function useOneAtATime() {
  const [isBusy, setBusy] = useState(false);
  const [failure, setFailure] = useState<string>();
  const tellFailure = useFailureNotice('群禁言', setFailure);

  async function run(change: () => Promise<void>): Promise<void> {
    setBusy(true);
    setFailure(undefined);
    try {
      await change();
    } catch (error) {
      console.warn('[group-mute] 操作失败:', messageOf(error));
      tellFailure(changeFailure(error));
    }
    setBusy(false);
  }

  return { isBusy, failure, run };
}

const styles = StyleSheet.create({
  content: { gap: S.md, padding: S.lg, paddingBottom: S.xxl },
  failure: { ...T.caption, color: C.danger, marginHorizontal: S.xs },
  title: { ...T.captionMedium, color: C.textSecondary, marginHorizontal: S.xs, marginTop: S.sm },
  nobody: { padding: S.xl },
});
