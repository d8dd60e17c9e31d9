import { router } from 'expo-router';
import { useEffect } from 'react';
import { ScrollView, StyleSheet } from 'react-native';
import { LinkRow, Rule, TILE_INSET } from '@/components/account/settings/settings-rows';
import { IconBlock32, IconLock16 } from '@/components/icons';
import { Screen } from '@/components/ui/screen';
import { SettingsCard, SettingsGroup } from '@/components/ui/settings-card';
import { logFailure } from '@/lib/errors';
import { PRIVACY_ITEM_TEXT, type PrivacyRule } from '@/lib/privacy-item-text';
import { PRIVACY_SCOPE_LABEL } from '@/lib/privacy-scope-label';
import { useAppLock } from '@/services/app-lock/app-lock';
import { callGateIsNobody } from '@/services/call/call-gate';
import { subscribeNetPhase } from '@/services/relay/lifecycle/net-phase';
import { useAuth } from '@/state/chats';
import { hydratePrivacyPrefs, usePrivacyPrefs } from '@/state/privacy-prefs';
import { hydrateTwoFactor, useTwoFactorEnabled } from '@/state/two-factor';
import { C, S } from '@/theme/tokens';

/** The settings for security, and for who may contact the user. */
export default function PrivacyScreen() {
  const { did } = useAuth();
  useEffect(() => {
    if (did) hydrateTwoFactor(did).catch(logFailure('[privacy] Two-step flag not read:'));
  }, [did]);
  useEffect(() => {
    if (!did) return;
    const load = () => void hydratePrivacyPrefs(did);
    load();
    // If the settings couldn't be loaded, tries again when the state of the connection changes.
    return subscribeNetPhase(load);
  }, [did]);

  return (
    <Screen title="隐私与安全" edges={['top', 'bottom']}>
      <ScrollView contentContainerStyle={styles.page}>
        <SecurityCard />
        <SettingsGroup title="隐私">
          <PrivacyCard />
        </SettingsGroup>
      </ScrollView>
    </Screen>
  );
}

function SecurityCard() {
  const hasTwoFactor = useTwoFactorEnabled();
  const { enabled: isLocked } = useAppLock();
  return (
    <SettingsCard>
      <LinkRow
        icon={<IconLock16 color={C.white} />}
        tint={C.link}
        label="两步验证"
        {...stateOf(hasTwoFactor)}
        onPress={() => router.push('/two-factor')}
      />
      <Rule inset={TILE_INSET} />
      <LinkRow
        icon={<IconBlock32 size={16} color={C.white} />}
        tint={C.danger}
        label="屏蔽用户"
        onPress={() => router.push('/blacklist')}
      />
      <Rule inset={TILE_INSET} />
      <LinkRow
        icon={<IconLock16 color={C.white} />}
        tint={C.inkAccent}
        label="应用锁"
        {...stateOf(isLocked)}
        onPress={() => router.push('/app-lock')}
      />
    </SettingsCard>
  );
}

function PrivacyCard() {
  const { prefs, loaded } = usePrivacyPrefs();
  const { whoCanMsg, whoCanCall, callAllowlist, whoCanSee, hideReadReceipt } = prefs;
  // The values stay empty until the settings have been loaded, because the user would take the
  // defaults for their own choice.
  const known = (value: string) => (loaded ? value : '');
  const rule = (field: PrivacyRule, value: string) => (
    <LinkRow
      label={PRIVACY_ITEM_TEXT[field].title}
      value={known(value)}
      onPress={() => router.push({ pathname: '/privacy-item', params: { field } })}
    />
  );
  return (
    <SettingsCard>
      {rule('msg', PRIVACY_SCOPE_LABEL[whoCanMsg])}
      <Rule />
      {rule(
        'call',
        callGateIsNobody(whoCanCall, callAllowlist) ? '无人' : PRIVACY_SCOPE_LABEL[whoCanCall],
      )}
      <Rule />
      {rule('online', PRIVACY_SCOPE_LABEL[whoCanSee])}
      <Rule />
      <LinkRow
        label="隐藏已读回执"
        value={known(hideReadReceipt ? '开' : '关')}
        onPress={() => router.push('/read-receipt')}
      />
    </SettingsCard>
  );
}

const stateOf = (isOn: boolean) => ({ isOn, value: isOn ? '已开启' : '未开启' });

const styles = StyleSheet.create({ page: { gap: S.xl, padding: S.lg } });
