import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { useAnnouncement } from '@/components/groups/hooks/use-announcement';
import { type Group, useGroup } from '@/components/groups/hooks/use-group';
import { AppText } from '@/components/ui/app-text';
import { Screen, ScreenMessage } from '@/components/ui/screen';
import { TextArea } from '@/components/ui/text-area';
import { TextButton } from '@/components/ui/text-button';
import { useRouteConversation } from '@/hooks/use-route-conversation';
import { hasCode, messageOf } from '@/lib/errors';
import { useFrontScreen } from '@/navigation/front-screen';
import { goBack } from '@/navigation/go-back';
import { ANNOUNCE_MAX } from '@/services/groups/announcements/announcement-envelope';
import { writeAnnouncement } from '@/services/groups/announcements/announcement-service';
import { useAuth, useChatsLoaded } from '@/state/chats';
import { C, S, T } from '@/theme/tokens';

const TITLE = '编辑群公告';

export default function GroupAnnouncementEditScreen() {
  const group = useGroup(useRouteConversation());
  const { groupId, isOwner, isReady } = group;
  const isLoaded = useChatsLoaded();
  if (isOwner) return <Editor key={groupId} group={group} />;
  if (!isLoaded || !isReady) return <Screen title={TITLE} />;
  return (
    <ScreenMessage title={TITLE}>{groupId ? '只有群主可以编辑群公告' : '群组不存在'}</ScreenMessage>
  );
}

function Editor({ group: { groupId, isPrivate } }: { group: Group }) {
  const { did } = useAuth();
  const { ifInFront } = useFrontScreen();
  const current = useAnnouncement(groupId).plain?.text ?? '';
  const [text, setText] = useState(current);
  const [isSaving, setSaving] = useState(false);
  const [failure, setFailure] = useState('');
  const canSave = text.trim() !== current.trim() && !isSaving;

  async function save(): Promise<void> {
    setSaving(true);
    setFailure('');
    try {
      await writeAnnouncement({ selfDid: did, groupId, isPrivacy: isPrivate, text });
      ifInFront(goBack);
    } catch (error) {
      console.warn('[group-announcement] 保存失败:', messageOf(error));
      setFailure(
        hasCode(error, 'ERR_NO_GROUP_KEY')
          ? '本机没有本群密钥,无法加密公告'
          : '保存失败,请稍后重试',
      );
      setSaving(false);
    }
  }

  return (
    <Screen
      title={TITLE}
      left={<TextButton label="取消" color={C.textSlate} onPress={goBack} />}
      right={<TextButton label="完成" disabled={!canSave} onPress={save} />}
    >
      <View style={styles.body}>
        <TextArea
          label="群公告"
          placeholder="输入群公告，群成员可见"
          value={text}
          max={ANNOUNCE_MAX}
          height={220}
          editable={!isSaving}
          onChangeText={setText}
        />
        {failure !== '' && <AppText style={styles.failure}>{failure}</AppText>}
      </View>
    </Screen>
  );
}

const styles = StyleSheet.create({
  body: { gap: S.sm, padding: S.lg },
  failure: { ...T.caption, color: C.danger, paddingHorizontal: S.lg },
});
