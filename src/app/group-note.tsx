import { StyleSheet, View } from 'react-native';
import { requireGroupMembership } from '@/components/groups/group-membership-gate';
import { useGroupNote } from '@/components/groups/hooks/use-group-note';
import { useTextEdit } from '@/components/groups/hooks/use-text-edit';
import { EditScreen } from '@/components/ui/edit-screen';
import { SettingsNote } from '@/components/ui/settings-card';
import { TextArea } from '@/components/ui/text-area';
import { useRouteConversation } from '@/hooks/use-route-conversation';
import { logFailure } from '@/lib/errors';
import { GROUP_NOTE_MAX, setGroupNote } from '@/services/account/group-notes';
import { useAuth } from '@/state/chats';
import { S } from '@/theme/tokens';

/** A private note about a group, which only the user can see. */
function GroupNoteScreen() {
  const { did } = useAuth();
  const { groupId = '' } = useRouteConversation() ?? {};
  const { text, setTyped, isSaving, canSave, saveAndClose } = useTextEdit({
    current: useGroupNote(groupId),
    save: (text) => setGroupNote(did, groupId, text),
    onFailed: logFailure('[group-note] 保存失败:'),
  });

  return (
    <EditScreen title="群描述" canSave={canSave} onSave={saveAndClose}>
      <View style={styles.body}>
        <TextArea
          label="群描述"
          placeholder="给这个群加个描述"
          value={text}
          max={GROUP_NOTE_MAX}
          editable={!isSaving}
          onChangeText={setTyped}
        />
        <SettingsNote text="仅自己可见" />
      </View>
    </EditScreen>
  );
}

export default requireGroupMembership(GroupNoteScreen, 'id');

const styles = StyleSheet.create({ body: { padding: S.lg } });
