import { useEffect, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { useAnnouncement } from '@/components/groups/hooks/use-announcement';
import { type Group, useGroup } from '@/components/groups/hooks/use-group';
import { useTextEdit } from '@/components/groups/hooks/use-text-edit';
import { AppText } from '@/components/ui/app-text';
import { EditScreen } from '@/components/ui/edit-screen';
import { Screen, ScreenMessage } from '@/components/ui/screen';
import { TextArea } from '@/components/ui/text-area';
import { useFailureNotice } from '@/hooks/use-failure-notice';
import { useRouteConversation } from '@/hooks/use-route-conversation';
import { hasCode, messageOf } from '@/lib/errors';
import { ANNOUNCE_MAX } from '@/services/groups/announcements/announcement-envelope';
import {
  refreshAnnouncement,
  writeAnnouncement,
} from '@/services/groups/announcements/announcement-service';
import { useAuth } from '@/state/chats';
import { C, S, T } from '@/theme/tokens';

const TITLE = '编辑群公告';

export default function GroupAnnouncementEditScreen() {
  const group = useGroup(useRouteConversation());
  const { groupId, isOwner, isReady } = group;
  if (!isReady) return <Screen title={TITLE} />;
  if (isOwner) return <Editor key={groupId} group={group} />;
  return (
    <ScreenMessage title={TITLE}>{groupId ? '只有群主可以编辑群公告' : '群组不存在'}</ScreenMessage>
  );
}

function Editor({ group: { groupId, isPrivate } }: { group: Group }) {
  const { did } = useAuth();
  const [failure, setFailure] = useState('');
  const tellFailure = useFailureNotice('群公告', setFailure);
  const { text, setTyped, isSaving, canSave, saveAndClose } = useTextEdit({
    current: useAnnouncement(groupId).plain?.text ?? '',
    save: (text) => writeAnnouncement({ selfDid: did, groupId, isPrivacy: isPrivate, text }),
    onFailed(error) {
      console.warn('[group-announcement] 保存失败:', messageOf(error));
      tellFailure(
        hasCode(error, 'ERR_NO_GROUP_KEY')
          ? '本机没有本群密钥,无法加密公告'
          : '保存失败,请稍后重试',
      );
    },
  });

  // Fetches the present text, which isn't in memory after the page was reloaded.
  useEffect(() => void refreshAnnouncement(did, groupId, isPrivate), [did, groupId, isPrivate]);

  function save(): void {
    setFailure('');
    void saveAndClose();
  }

  return (
    <EditScreen title={TITLE} canSave={canSave} onSave={save}>
      <View style={styles.body}>
        <TextArea
          label="群公告"
          placeholder="输入群公告，群成员可见"
          value={text}
          max={ANNOUNCE_MAX}
          height={220}
          editable={!isSaving}
          onChangeText={setTyped}
        />
        {failure !== '' && <AppText style={styles.failure}>{failure}</AppText>}
      </View>
    </EditScreen>
  );
}

const styles = StyleSheet.create({
  body: { gap: S.sm, padding: S.lg },
  failure: { ...T.caption, color: C.danger, paddingHorizontal: S.lg },
});
