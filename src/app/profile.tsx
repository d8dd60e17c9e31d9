import { router } from 'expo-router';
import { useState } from 'react';
import { Pressable, ScrollView, StyleSheet, View } from 'react-native';
import { ProfileCard } from '@/components/account/mine/profile-card';
import { ProfileEditor } from '@/components/account/mine/profile-editor';
import { useOwnAvatarChange } from '@/components/account/mine/use-own-avatar-change';
import { Avatar } from '@/components/avatar/avatar';
import { AvatarSourceSheet } from '@/components/groups/avatar-source-sheet';
import { requireGroupMembership } from '@/components/groups/group-membership-gate';
import { IconCameraOutline32 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { PermissionSheet } from '@/components/ui/permission-sheet';
import { Screen } from '@/components/ui/screen';
import { Toast } from '@/components/ui/toast';
import { useToast } from '@/hooks/use-toast';
import { useT } from '@/i18n/i18n';
import { didHex } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { copyText } from '@/platform/clipboard';
import { useAuth } from '@/state/chats';
import { setMyNickname, setMyUsername, useMyProfile } from '@/state/my-profile';
import { C, R, S, T } from '@/theme/tokens';

const AVATAR = 104;

type Field = 'nickname' | 'username';

/** One's own names and avatar. */
function ProfileScreen() {
  const auth = useAuth();
  const profile = useMyProfile();
  const [toast, showToast] = useToast();
  const avatar = useOwnAvatarChange(showToast);
  const [editing, setEditing] = useState<Field | null>(null);
  const [isChoosing, setChoosing] = useState(false);
  const [lacksPermission, setLacksPermission] = useState(false);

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
    setEditing(null);
    tell(field === 'nickname' ? '昵称已保存' : '用户名已保存');
  }

  function copyDid() {
    copyText(didHex(auth.did)).then(() => tell('已复制 DID'), logFailure('[profile] 复制失败:'));
  }

  /** The sheet only asks. Whatever the answer, it goes. */
  const closing =
    <T extends unknown[]>(next: (...answer: T) => unknown) =>
    (...answer: T) => {
      setChoosing(false);
      next(...answer);
    };

  return (
    <View style={styles.page}>
      {editing ? (
        <ProfileEditor
          field={editing}
          value={profile[editing] ?? ''}
          onSave={(text) => save(editing, text)}
          onClose={() => setEditing(null)}
        />
      ) : (
        <Screen title="我的身份">
          <ScrollView contentContainerStyle={styles.content}>
            <AvatarButton
              did={auth.did}
              avatarRef={profile.avatarRef}
              preview={avatar.preview}
              onPress={() => setChoosing(true)}
            />
            <ProfileCard auth={auth} profile={profile} onEdit={setEditing} onCopyDid={copyDid} />
          </ScrollView>
        </Screen>
      )}
      {isChoosing && (
        <AvatarSourceSheet
          seed={auth.did}
          onClose={() => setChoosing(false)}
          onCamera={closing(avatar.takePicture)}
          onChooseBuiltin={closing(() => router.push('/avatar-pick'))}
          onPickAsset={closing(avatar.savePicture)}
          onNoPermission={closing(() => setLacksPermission(true))}
        />
      )}
      <PermissionSheet
        visible={lacksPermission}
        scene="photos"
        onDismiss={() => setLacksPermission(false)}
      />
      <Toast {...toast} />
    </View>
  );
}

export default requireGroupMembership(ProfileScreen, 'sourceGroupConversation');

interface AvatarButtonProps {
  did: string;
  avatarRef?: string | null;
  /** Shown while it is being saved. */
  preview: string | null;
  onPress: () => void;
}

function AvatarButton({ did, avatarRef, preview, onPress }: AvatarButtonProps) {
  const t = useT();
  return (
    <Pressable
      role="button"
      aria-label={t('更换头像')}
      aria-busy={preview !== null}
      disabled={preview !== null}
      onPress={onPress}
      style={styles.avatarButton}
    >
      <View>
        <Avatar did={did} size={AVATAR} uri={preview} avatarRef={avatarRef} ownDid={did} />
        <View style={styles.badge}>
          <IconCameraOutline32 size={18} color={C.white} />
        </View>
      </View>
      <AppText style={styles.change}>更换头像</AppText>
    </Pressable>
  );
}

const styles = StyleSheet.create({
  page: { flex: 1 },
  content: { gap: S.xl, padding: S.lg },
  avatarButton: { alignItems: 'center', alignSelf: 'center', gap: S.md, marginTop: S.sm },
  badge: {
    alignItems: 'center',
    backgroundColor: C.inkAccent,
    borderColor: C.bgPage,
    borderRadius: R.pill,
    borderWidth: 2,
    bottom: 0,
    height: 32,
    justifyContent: 'center',
    position: 'absolute',
    right: 0,
    width: 32,
  },
  change: { ...T.bodyMedium, color: C.inkAccent },
});
