import { router, Stack } from 'expo-router';
import { useState } from 'react';
import { ScrollView, StyleSheet, View } from 'react-native';
import { AvatarButton } from '@/components/avatar/avatar-button';
import { GroupAvatarView, groupColorIndex } from '@/components/avatar/group-avatar-view';
import { AvatarSource } from '@/components/groups/avatar-source';
import {
  CreatingGroup,
  FetchedPictures,
  GroupCreationFailure,
} from '@/components/groups/group-creation-views';
import { useGroupCreation } from '@/components/groups/hooks/use-group-creation';
import { IconGroupBadge12 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { LengthCounter } from '@/components/ui/length-counter';
import { Screen } from '@/components/ui/screen';
import { TextButton } from '@/components/ui/text-button';
import { TextField } from '@/components/ui/text-field';
import { Toast } from '@/components/ui/toast';
import { useBackPress } from '@/hooks/use-back-press';
import { useChosenAvatar } from '@/hooks/use-chosen-avatar';
import { useLockProofState } from '@/hooks/use-lock-proof-state';
import { useRouteParams } from '@/hooks/use-route-params';
import { FAILURE, useToast } from '@/hooks/use-toast';
import { useT } from '@/i18n/i18n';
import { cutText } from '@/lib/cut-text';
import { didsIn } from '@/lib/did';
import { GROUP_NAME_MAX, groupNameCandidate } from '@/lib/groups/group-name';
import { newGroupId } from '@/services/groups/normal/group-id';
import { useAuth, useChatsLoaded } from '@/state/chats';
import { useMyGroupsReady } from '@/state/groups';
import { C, R, S, T } from '@/theme/tokens';

interface Draft {
  groupId: string;
  typed: string;
  avatarUri?: string;
}

const drafts = new Map<string, Draft>();

/** Asks for a new group's name and picture, and creates the group. */
export default function GroupNewMetaScreen() {
  const t = useT();
  const { did } = useAuth();
  const { dids = '', priv } = useRouteParams<'dids' | 'priv'>();
  const isPrivate = priv === '1';
  const memberDids = didsIn(dids);
  const [first] = useState((): Draft => ({ groupId: newGroupId(), typed: '' }));
  const [{ groupId, typed, avatarUri } = first, setDraft] = useLockProofState(drafts);
  const change = (part: Partial<Draft>) => setDraft((before = first) => ({ ...before, ...part }));
  const setAvatarUri = (uri: string) => change({ avatarUri: uri });
  const [isChoosing, setChoosing] = useState(false);
  const [toast, showToast] = useToast();
  const picture = useChosenAvatar(setAvatarUri, showToast);
  const { phase, create } = useGroupCreation(() => showToast('头像上传失败', FAILURE));
  const isCreating = phase === 'creating';
  // Back is disabled while the group is being created. Otherwise the user would leave before the
  // new group opens.
  useBackPress(isCreating, () => {});
  const title = isPrivate ? '新建隐私群' : '新建群组';
  const name = groupNameCandidate(typed);
  const areGroupsReady = useMyGroupsReady();
  // A group that is created before the chats and groups have been loaded would be overwritten by
  // them.
  const canCreate = useChatsLoaded() && areGroupsReady && !!name;

  function submit(): void {
    if (canCreate && did)
      void create({ isPrivate, ownerDid: did, name, groupId, memberDids, avatarUri });
  }

  return (
    <View style={styles.page}>
      <Stack.Screen options={{ gestureEnabled: !isCreating }} />
      <FetchedPictures />
      {isCreating && <CreatingGroup />}
      {phase === 'failed' && <GroupCreationFailure title={title} onRetry={submit} />}
      {phase === 'form' && (
        <Screen
          title={title}
          right={<TextButton label="创建" disabled={!canCreate} onPress={submit} />}
        >
          <ScrollView contentContainerStyle={styles.content} keyboardShouldPersistTaps="handled">
            <AvatarButton
              label="点击设置群头像"
              isBadgeLeft={isPrivate}
              onPress={() => setChoosing(true)}
            >
              <GroupAvatarView
                size={84}
                uri={avatarUri}
                colorIndex={groupColorIndex(groupId)}
                isPrivacy={isPrivate}
              />
            </AvatarButton>
            <View style={styles.field}>
              <AppText style={styles.label}>群名称</AppText>
              <TextField
                accessibilityLabel="群名称"
                autoFocus
                maxLength={GROUP_NAME_MAX}
                onChangeText={(text) => change({ typed: cutText(text, GROUP_NAME_MAX) })}
                onSubmitEditing={submit}
                placeholder="输入群名称"
                returnKeyType="done"
                right={<LengthCounter text={typed} max={GROUP_NAME_MAX} />}
                value={typed}
              />
            </View>
            <View style={styles.summary}>
              <IconGroupBadge12 size={20} color={C.inkAccent} />
              <AppText style={styles.members}>
                {t('将创建群聊，含你共 {n} 名成员', { n: memberDids.length + 1 })}
              </AppText>
            </View>
          </ScrollView>
        </Screen>
      )}
      <AvatarSource
        isOpen={isChoosing}
        onClose={() => setChoosing(false)}
        seed={`did:grp:${groupId}`}
        onCamera={picture.takePicture}
        onChooseBuiltin={() =>
          router.push({ pathname: '/avatar-pick', params: { target: 'draft' } })
        }
        onPickAsset={picture.takeFile}
      />
      <Toast {...toast} />
    </View>
  );
}

const styles = StyleSheet.create({
  page: { flex: 1 },
  content: { gap: S.xl, padding: S.lg },
  field: { gap: S.sm },
  label: { ...T.captionMedium, color: C.textSecondary, marginLeft: S.xs },
  summary: {
    alignItems: 'center',
    backgroundColor: C.white,
    borderRadius: R.lg,
    flexDirection: 'row',
    gap: S.md,
    padding: S.lg,
  },
  members: { ...T.body, color: C.textSlate, flex: 1 },
});
