import { type Href, router } from 'expo-router';
import { useState } from 'react';
import { Pressable, ScrollView, StyleSheet, View } from 'react-native';
import { AccountSwitchCard } from '@/components/account/mine/account-switch-card';
import { AddIdentitySheet } from '@/components/account/mine/add-identity-sheet';
import { useIdentityCaptions } from '@/components/account/mine/identity-captions';
import { IdentityRow } from '@/components/account/mine/identity-row';
import { IdentityRowMenu } from '@/components/account/mine/identity-row-menu';
import { useIdentitySwitching } from '@/components/account/mine/use-identity-switching';
import { IconPlusThin16 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { ConfirmDialog } from '@/components/ui/confirm-dialog';
import { Screen } from '@/components/ui/screen';
import { SettingsCard } from '@/components/ui/settings-card';
import { Toast } from '@/components/ui/toast';
import { type Did, didHex } from '@/lib/did';
import { useAccounts } from '@/state/accounts';
import { useAuth } from '@/state/chats';
import { C, R, S, T } from '@/theme/tokens';

export default function AccountsScreen() {
  const accounts = useAccounts();
  const { loggedIn, did: signedIn } = useAuth();
  const captionOf = useIdentityCaptions(accounts);
  const switching = useIdentitySwitching((did) => captionOf(did).label);
  const [isAdding, setAdding] = useState(false);
  const [menu, setMenu] = useState<{ did: Did; rowTop: number } | null>(null);
  const [leaving, setLeaving] = useState<Did | null>(null);

  async function add(screen: Href) {
    if (await switching.startAdd(screen)) setAdding(false);
  }

  return (
    <View style={styles.page}>
      <Screen title="账户" edges={['top', 'bottom']}>
        <ScrollView contentContainerStyle={styles.content}>
          <SettingsCard>
            {accounts.map(({ did }, place) => (
              <IdentityRow
                key={did}
                did={did}
                {...captionOf(did)}
                isFirst={place === 0}
                isCurrent={loggedIn && didHex(did) === didHex(signedIn)}
                onPress={() => switching.switchTo(did)}
                onMenu={(rowTop) => setMenu({ did, rowTop })}
              />
            ))}
          </SettingsCard>
          <SettingsCard>
            <Pressable
              role="button"
              onPress={() => setAdding(true)}
              style={({ pressed }) => [styles.add, pressed && styles.pressed]}
            >
              <View style={styles.disc}>
                <IconPlusThin16 color={C.inkAccent} />
              </View>
              <AppText style={styles.addText}>添加身份</AppText>
            </Pressable>
          </SettingsCard>
          <View style={styles.buttons}>
            <EndButton label="退出登录" onPress={switching.signOut} />
            <EndButton label="注销 DID" isFinal onPress={() => router.push('/revoke')} />
          </View>
        </ScrollView>
      </Screen>

      {menu && (
        <IdentityRowMenu
          rowTop={menu.rowTop}
          onClose={() => setMenu(null)}
          onSwitch={() => {
            setMenu(null);
            void switching.switchTo(menu.did);
          }}
          onRemove={() => {
            setMenu(null);
            setLeaving(menu.did);
          }}
        />
      )}
      {isAdding && (
        <AddIdentitySheet
          onCreate={() => add('/register?add=1')}
          onSignIn={() => add('/login?add=1')}
          onClose={() => setAdding(false)}
        />
      )}
      <ConfirmDialog
        visible={leaving !== null}
        title="移除身份"
        message="将清除本设备中该身份的数据。"
        cancelLabel="取消"
        confirmLabel="移除"
        onCancel={() => setLeaving(null)}
        onConfirm={() => {
          setLeaving(null);
          if (leaving) void switching.remove(leaving);
        }}
      />
      <ConfirmDialog
        visible={switching.expired !== null}
        title="需要重新登录"
        message="该身份在本设备的登录信息已失效，重新登录即可切回，链上身份不受影响"
        cancelLabel="取消"
        confirmLabel="去登录"
        confirmColor={C.inkAccent}
        onCancel={switching.forgetExpired}
        onConfirm={() => {
          switching.forgetExpired();
          void add('/login?add=1');
        }}
      />
      {switching.card?.name && <AccountSwitchCard {...switching.card} />}
      <Toast {...switching.toast} />
    </View>
  );
}

interface EndButtonProps {
  label: string;
  /** Whether the button deletes the identity itself, rather than signing out. */
  isFinal?: boolean;
  onPress: () => void;
}

const EndButton = ({ label, isFinal = false, onPress }: EndButtonProps) => (
  <Pressable
    role="button"
    onPress={onPress}
    style={({ pressed }) => [styles.button, isFinal && styles.final, pressed && styles.pressed]}
  >
    <AppText style={[T.buttonText, { color: isFinal ? C.white : C.inkAccent }]}>{label}</AppText>
  </Pressable>
);

const styles = StyleSheet.create({
  page: { flex: 1 },
  content: { flexGrow: 1, gap: S.md, padding: S.lg },
  add: {
    alignItems: 'center',
    flexDirection: 'row',
    gap: S.md,
    height: 58,
    paddingHorizontal: S.lg,
  },
  disc: {
    alignItems: 'center',
    backgroundColor: C.surfaceLilacSoft,
    borderRadius: R.pill,
    height: 32,
    justifyContent: 'center',
    width: 32,
  },
  addText: { ...T.bodyMedium, color: C.inkAccent },
  buttons: { gap: S.md, marginTop: S.lg },
  button: {
    alignItems: 'center',
    borderColor: C.inkAccent,
    borderRadius: R.button,
    borderWidth: 1,
    height: 50,
    justifyContent: 'center',
  },
  final: { backgroundColor: C.danger, borderColor: C.danger },
  pressed: { opacity: 0.7 },
});
