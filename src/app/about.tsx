import { router } from 'expo-router';
import { useEffect, useState } from 'react';
import { Image, ScrollView, StyleSheet, View } from 'react-native';
import icon from '@/assets/images/icon.png';
import { LinkRow, Rule, TILE_INSET } from '@/components/account/settings/settings-rows';
import { IconCode32, IconFile16, IconLock16, IconRefresh16 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { Screen } from '@/components/ui/screen';
import { SettingsCard } from '@/components/ui/settings-card';
import { UpdateOffer } from '@/components/update/update-offer';
import { serverTimeNow } from '@/core/server-clock';
import { useT } from '@/i18n/i18n';
import { createPressRun } from '@/lib/press-run';
import { appInfo } from '@/platform/app-info';
import { Pressable } from '@/platform/views/pressable';
import { checkForUpdate, useUpdateInfo } from '@/services/update/update-store';
import { C, S, T } from '@/theme/tokens';

export default function AboutScreen() {
  useEffect(() => void checkForUpdate({ force: true }), []);
  return (
    <Screen title="关于" edges={['top', 'bottom']}>
      <ScrollView contentContainerStyle={styles.page}>
        <Image source={icon} resizeMode="cover" style={styles.icon} />
        <AppText raw role="heading" style={styles.name}>
          Kelbo
        </AppText>
        <Version />
        <View style={styles.card}>
          <Entries />
        </View>
      </ScrollView>
    </Screen>
  );
}

/**
 * The app's version. Pressing it five times in a row opens the page for examining push messages.
 */
function Version() {
  const t = useT();
  const [endsRun] = useState(() => createPressRun(5, 1500));
  return (
    <Pressable
      hitSlop={S.sm}
      onPress={() => endsRun(serverTimeNow()) && router.push('/push-diagnostics')}
    >
      <AppText style={styles.version}>{t('版本 {v}', { v: appInfo.version ?? '—' })}</AppText>
    </Pressable>
  );
}

function Entries() {
  const t = useT();
  const info = useUpdateInfo();
  const [isOffered, setOffered] = useState(false);
  const openLegal = (doc: 'terms' | 'privacy') =>
    router.push({ pathname: '/legal', params: { doc } });

  return (
    <SettingsCard>
      <LinkRow
        icon={<IconFile16 color={C.ink} />}
        tint="#E3EEFE"
        label="用户协议"
        onPress={() => openLegal('terms')}
      />
      <Rule inset={TILE_INSET} />
      <LinkRow
        icon={<IconLock16 color={C.ink} />}
        tint="#E0F5E7"
        label="隐私政策"
        onPress={() => openLegal('privacy')}
      />
      <Rule inset={TILE_INSET} />
      <LinkRow icon={<IconCode32 size={16} color={C.ink} />} tint="#FDF1D7" label="开源许可" />
      <Rule inset={TILE_INSET} />
      <LinkRow
        icon={<IconRefresh16 color={C.ink} />}
        tint="#EDE7FB"
        label="检查更新"
        {...(info?.hasUpdate
          ? {
              value: t('{v}可更新', { v: info.versionName }),
              dot: true,
              onPress: () => setOffered(true),
            }
          : { value: '已是最新' })}
      />
      <UpdateOffer visible={isOffered} onClose={() => setOffered(false)} />
    </SettingsCard>
  );
}

const styles = StyleSheet.create({
  page: { alignItems: 'center', padding: S.lg, paddingTop: S.xxl },
  icon: { backgroundColor: C.white, borderRadius: 22, height: 88, width: 88 },
  name: { ...T.titleMd, color: C.ink, marginTop: S.lg },
  version: { ...T.caption, color: C.textSecondary, marginTop: S.xs },
  card: { alignSelf: 'stretch', marginTop: S.xxl },
});
