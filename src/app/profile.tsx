import { router } from 'expo-router';
import { useState } from 'react';
import { ScrollView, StyleSheet, View } from 'react-native';
import { ProfileCard } from '@/components/account/mine/profile-card';
import { ProfileEditor } from '@/components/account/mine/profile-editor';
import { useOwnAvatarChange } from '@/components/account/mine/use-own-avatar-change';
import { Avatar } from '@/components/avatar/avatar';
import { AvatarButton } from '@/components/avatar/avatar-button';
import { AvatarSource } from '@/components/groups/avatar-source';
import { requireGroupMembership } from '@/components/groups/group-membership-gate';
import { Screen } from '@/components/ui/screen';
import { Toast } from '@/components/ui/toast';
import { useToast } from '@/hooks/use-toast';
import { didHex } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { copyText } from '@/platform/clipboard';
import { useAuth } from '@/state/chats';
import { setMyNickname, setMyUsername, useMyProfile } from '@/state/my-profile';
import { S } from '@/theme/tokens';

const AVATAR = 104;

type Field = 'nickname' | 'username';

/** The user's own names and avatar. */
function ProfileScreen() {
  const auth = useAuth();
  const profile = useMyProfile();
  const [toast, showToast] = useToast();
  const avatar = useOwnAvatarChange(showToast);
  const [editing, setEditing] = useState<Field | null>(null);
  const [isChoosing, setChoosing] = useState(false);

  const tell = (text: string) => showToast(text, { kind: 'err' });

  async function save(field: Field, text: string): Promise<string | undefined> {
    if (field === 'nickname') {
      setMyNickname(text || undefined);
    } else {
      const outcome = await setMyUsername(text || undefined);
      if (!outcome.ok && outcome.reason !== 'network') return '该用户名已被占用，请换一个';
      if (!outcome.ok) {
        tell('网络错误，请重试');
        return undefined;
      }
    }
    // While the name was being saved, the user may have gone back and opened the other editor,
    // which must stay open.
    setEditing((current) => (current === field ? null : current));
    tell(field === 'nickname' ? '昵称已保存' : '用户名已保存');
  }

  function copyDid() {
    copyText(didHex(auth.did)).then(() => tell('已复制 DID'), logFailure('[profile] 复制失败:'));
  }

  return (
    <View style={styles.page}>
      <Screen title="我的身份">
        <ScrollView contentContainerStyle={styles.content}>
          <AvatarButton
            label="更换头像"
            isBusy={avatar.preview !== null}
            onPress={() => setChoosing(true)}
          >
            <Avatar
              did={auth.did}
              size={AVATAR}
              uri={avatar.preview}
              avatarRef={profile.avatarRef}
              ownDid={auth.did}
            />
          </AvatarButton>
          <ProfileCard auth={auth} profile={profile} onEdit={setEditing} onCopyDid={copyDid} />
        </ScrollView>
      </Screen>
      {editing && (
        <ProfileEditor
          field={editing}
          value={profile[editing] ?? ''}
          onSave={(text) => save(editing, text)}
          onClose={() => setEditing(null)}
        />
      )}
      <AvatarSource
        isOpen={isChoosing}
        onClose={() => setChoosing(false)}
        seed={auth.did}
        onCamera={avatar.takePicture}
        onChooseBuiltin={() => router.push('/avatar-pick')}
        onPickAsset={avatar.takeFile}
      />
      <Toast {...toast} />
    </View>
  );
}

export default requireGroupMembership(ProfileScreen, 'sourceGroupConversation');

const styles = StyleSheet.create({
  page: { flex: 1 },
  content: { gap: S.xl, padding: S.lg },
});
