import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { useGroup } from '@/components/groups/hooks/use-group';
import { useGroupMeta } from '@/components/groups/hooks/use-group-meta';
import { LengthCounter } from '@/components/ui/length-counter';
import { Screen, ScreenMessage } from '@/components/ui/screen';
import { SettingsNote } from '@/components/ui/settings-card';
import { TextButton } from '@/components/ui/text-button';
import { TextField } from '@/components/ui/text-field';
import { Toast } from '@/components/ui/toast';
import { useRouteConversation } from '@/hooks/use-route-conversation';
import { FAILURE, useToast } from '@/hooks/use-toast';
import { cutText } from '@/lib/cut-text';
import { messageOf } from '@/lib/errors';
import { GROUP_NAME_MAX, groupNameCandidate } from '@/lib/groups/group-name';
import { useFrontScreen } from '@/navigation/front-screen';
import { goBack } from '@/navigation/go-back';
import type { Conversation } from '@/services/chat/chat-records';
import { displayName, updateRemark, useChatsLoaded } from '@/state/chats';
import { C, S } from '@/theme/tokens';

const TITLE = '群名称';

export default function GroupRenameScreen() {
  const conversation = useRouteConversation();
  const isLoaded = useChatsLoaded();
  if (conversation?.groupId) return <Editor key={conversation.id} conversation={conversation} />;
  return isLoaded ? <ScreenMessage title={TITLE}>群组不存在</ScreenMessage> : null;
}

function Editor({ conversation }: { conversation: Conversation }) {
  const current = displayName(conversation);
  const update = useGroupMeta(useGroup(conversation));
  const { ifInFront } = useFrontScreen();
  const [typed, setTyped] = useState(current);
  const [isSaving, setSaving] = useState(false);
  const [toast, showToast] = useToast();
  const name = groupNameCandidate(typed);
  const canSave = name !== '' && name !== current && !isSaving;

  async function save(): Promise<void> {
    if (!canSave) return;
    setSaving(true);
    try {
      await update({ name });
      updateRemark(conversation.id, name);
      ifInFront(goBack);
    } catch (error) {
      console.warn('[group-rename] 改名失败:', messageOf(error));
      showToast('操作失败，请重试', FAILURE);
      setSaving(false);
    }
  }

  return (
    <>
      <Screen
        title={TITLE}
        left={<TextButton label="取消" color={C.textSlate} onPress={goBack} />}
        right={<TextButton label="完成" disabled={!canSave} onPress={save} />}
      >
        <View style={styles.body}>
          <TextField
            autoFocus
            maxLength={GROUP_NAME_MAX}
            onChangeText={(text) => setTyped(cutText(text, GROUP_NAME_MAX))}
            onSubmitEditing={save}
            placeholder="群名称"
            returnKeyType="done"
            right={<LengthCounter text={typed} max={GROUP_NAME_MAX} />}
            value={typed}
          />
          <SettingsNote text="群名对所有成员可见" />
        </View>
      </Screen>
      <Toast {...toast} />
    </>
  );
}

const styles = StyleSheet.create({ body: { padding: S.lg } });
