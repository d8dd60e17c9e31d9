import { StyleSheet, View } from 'react-native';
import { changeFailure } from '@/components/groups/change-failure';
import { useGroup } from '@/components/groups/hooks/use-group';
import { useGroupMeta } from '@/components/groups/hooks/use-group-meta';
import { useTextEdit } from '@/components/groups/hooks/use-text-edit';
import { EditScreen } from '@/components/ui/edit-screen';
import { LengthCounter } from '@/components/ui/length-counter';
import { ScreenMessage } from '@/components/ui/screen';
import { SettingsNote } from '@/components/ui/settings-card';
import { TextField } from '@/components/ui/text-field';
import { Toast } from '@/components/ui/toast';
import { useFailureNotice } from '@/hooks/use-failure-notice';
import { useRouteConversation } from '@/hooks/use-route-conversation';
import { useToast } from '@/hooks/use-toast';
import { cutText } from '@/lib/cut-text';
import { messageOf } from '@/lib/errors';
import { GROUP_NAME_MAX, groupNameCandidate } from '@/lib/groups/group-name';
import type { Conversation } from '@/services/chat/chat-records';
import { displayName, updateRemark, useChatsLoaded } from '@/state/chats';
import { S } from '@/theme/tokens';

const TITLE = '群名称';

export default function GroupRenameScreen() {
  const conversation = useRouteConversation();
  const isLoaded = useChatsLoaded();
  if (conversation?.groupId) return <Editor key={conversation.id} conversation={conversation} />;
  return isLoaded ? <ScreenMessage title={TITLE}>群组不存在</ScreenMessage> : null;
}

function Editor({ conversation }: { conversation: Conversation }) {
  const update = useGroupMeta(useGroup(conversation));
  const [toast, showToast] = useToast();
  const tellFailure = useFailureNotice(TITLE, showToast);
  const { text, setTyped, canSave, saveAndClose } = useTextEdit({
    current: displayName(conversation),
    async save(typed) {
      const name = groupNameCandidate(typed);
      await update({ name });
      updateRemark(conversation.id, name);
    },
    onFailed(error) {
      console.warn('[group-rename] 改名失败:', messageOf(error));
      tellFailure(changeFailure(error));
    },
  });
  const isNamed = groupNameCandidate(text) !== '';

  return (
    <>
      <EditScreen title={TITLE} canSave={canSave && isNamed} onSave={saveAndClose}>
        <View style={styles.body}>
          <TextField
            autoFocus
            maxLength={GROUP_NAME_MAX}
            onChangeText={(typed) => setTyped(cutText(typed, GROUP_NAME_MAX))}
            onSubmitEditing={() => isNamed && saveAndClose()}
            placeholder="群名称"
            returnKeyType="done"
            right={<LengthCounter text={text} max={GROUP_NAME_MAX} />}
            value={text}
          />
          <SettingsNote text="群名对所有成员可见" />
        </View>
      </EditScreen>
      <Toast {...toast} />
    </>
  );
}

const styles = StyleSheet.create({ body: { padding: S.lg } });
