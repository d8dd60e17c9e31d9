import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { requireGroupMembership } from '@/components/groups/group-membership-gate';
import { useGroupNote } from '@/components/groups/hooks/use-group-note';
import { Screen } from '@/components/ui/screen';
import { SettingsNote } from '@/components/ui/settings-card';
import { TextArea } from '@/components/ui/text-area';
import { TextButton } from '@/components/ui/text-button';
import { useRouteConversation } from '@/hooks/use-route-conversation';
import { useFrontScreen } from '@/navigation/front-screen';
import { goBack } from '@/navigation/go-back';
import { GROUP_NOTE_MAX, setGroupNote } from '@/services/account/group-notes';
import { useAuth } from '@/state/chats';
import { C, S } from '@/theme/tokens';

/** What the user notes on a group, for themselves alone. */
function GroupNoteScreen() {
  const { did } = useAuth();
  const { groupId = '' } = useRouteConversation() ?? {};
  const stored = useGroupNote(groupId);
  // Until something is typed, the note follows other devices.
  const [typed, setTyped] = useState<string>();
  const [isSaving, setSaving] = useState(false);
  const { ifInFront } = useFrontScreen();
  const text = typed ?? stored;
  const canSave = text.trim() !== stored.trim() && !isSaving;

  async function save(): Promise<void> {
    setSaving(true);
    await setGroupNote(did, groupId, text);
    ifInFront(goBack);
  }

  return (
    <Screen
      title="群描述"
      left={<TextButton label="取消" color={C.textSlate} onPress={goBack} />}
      right={<TextButton label="完成" disabled={!canSave} onPress={save} />}
    >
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
    </Screen>
  );
}

export default requireGroupMembership(GroupNoteScreen, 'id');

const styles = StyleSheet.create({ body: { padding: S.lg } });
