import { type Href, router, useFocusEffect } from 'expo-router';
import { useCallback } from 'react';
import { Pressable, ScrollView, StyleSheet, View } from 'react-native';
import { Row } from '@/components/account/mine/mine-entry-row';
import { Avatar } from '@/components/avatar/avatar';
import { HeaderButton, TabHeader } from '@/components/home/tab-header';
import {
  IconChevronRight16,
  IconMineBell18,
  IconMineDevice18,
  IconMineGlobe18,
  IconMineInfo18,
  IconMinePerson18,
  IconMineShield18,
  IconQrcode24,
} from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { Screen } from '@/components/ui/screen';
import { useLocale } from '@/i18n/i18n';
import { UI_LOCALES } from '@/i18n/locales';
import { shortDid } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { visibleOwner } from '@/lib/visible-owner';
import { useTabBarInset } from '@/navigation/tab-bar-inset';
import { appInfo } from '@/platform/app-info';
import { useAuth } from '@/state/chats';
import { hydrateMyProfileFromServer, useMyProfile } from '@/state/my-profile';
import { C, FontFamily, R, S, T } from '@/theme/tokens';

const { version, build } = appInfo;

/** The user's own identity, with entries for the settings. */
export default function MineScreen() {
  const { did } = useAuth();
  const bottom = useTabBarInset();

  useFocusEffect(
    useCallback(() => {
      if (!did) return;
      hydrateMyProfileFromServer(did).catch(
        logFailure('[my-profile] 进「我的」页同步失败(用本机那份):'),
      );
    }, [did]),
  );

  return (
    <Screen>
      <TabHeader title="我的">
        <HeaderButton label="名片" onPress={() => router.push('/card')}>
          <IconQrcode24 size={24} color="#3A4150" />
        </HeaderButton>
      </TabHeader>
      <ScrollView
        showsVerticalScrollIndicator={false}
        contentContainerStyle={[styles.content, { paddingBottom: bottom }]}
      >
        <IdentityCard />
        <Entries />
        <AppText raw style={styles.version}>
          {[version && `v${version}`, build && `build ${build}`].filter(Boolean).join(' · ')}
        </AppText>
      </ScrollView>
    </Screen>
  );
}

function IdentityCard() {
  const { did, method, owner } = useAuth();
  const { nickname, username, avatarRef } = useMyProfile();
  const name = nickname?.trim() || (username ? `@${username}` : shortDid(did));
  const shownOwner = ownerText(method, owner);
  return (
    <Pressable
      role="button"
      onPress={() => router.push('/profile')}
      style={({ pressed }) => [styles.identity, pressed && styles.pressed]}
    >
      <Avatar did={did} size={92} avatarRef={avatarRef} ownDid={did} />
      <View style={styles.nameLine}>
        <AppText raw numberOfLines={1} style={styles.name}>
          {name}
        </AppText>
        <IconChevronRight16 size={14} color={C.textTertiary} />
      </View>
      {shownOwner ? (
        <AppText raw numberOfLines={1} style={styles.owner}>
          {`owner: ${shownOwner}`}
        </AppText>
      ) : null}
    </Pressable>
  );
}

/**
 * The account or wallet that owns the identity. A wallet's address is shortened to its beginning
 * and end.
 */
function ownerText(method: string | undefined, owner: string | undefined): string | undefined {
  const shown = visibleOwner(method, owner);
  const isAddress = method === 'wallet' && shown?.startsWith('0x');
  return isAddress ? `${shown?.slice(0, 5)}…${shown?.slice(-3)}` : shown;
}

function Entries() {
  const locale = useLocale();
  const language = UI_LOCALES.find(({ code }) => code === locale)?.native;
  const entry = (path: Href, label: string, icon: React.ReactNode) => ({
    ...{ icon, label },
    onPress: () => router.push(path),
  });
  return (
    <View style={styles.entries}>
      <Row {...entry('/language', '语言', <IconMineGlobe18 />)} badge={language} />
      <Row {...entry('/notifications', '通知与声音', <IconMineBell18 />)} />
      <Row {...entry('/devices', '设备', <IconMineDevice18 />)} />
      <Row {...entry('/accounts', '账户', <IconMinePerson18 />)} />
      <Row {...entry('/privacy', '隐私与安全', <IconMineShield18 />)} />
      <Row {...entry('/about', '关于', <IconMineInfo18 />)} last />
    </View>
  );
}

const styles = StyleSheet.create({
  content: { gap: S.lg, paddingHorizontal: 20 },
  identity: { alignItems: 'center', borderRadius: R.xxl, gap: S.xs, paddingVertical: S.md },
  pressed: { opacity: 0.6 },
  nameLine: { alignItems: 'center', flexDirection: 'row', gap: S.xs, marginTop: S.sm },
  name: { ...T.titleSm, color: C.inkTitle, flexShrink: 1 },
  owner: { ...T.caption, color: C.textSecondary },
  entries: { backgroundColor: C.white, borderRadius: R.lg, overflow: 'hidden' },
  version: {
    ...T.tinyMono,
    color: C.textTertiary,
    fontFamily: FontFamily.monoRegular,
    paddingVertical: S.sm,
    textAlign: 'center',
  },
});
