import { useState } from 'react';
import { Image, ScrollView, StyleSheet, View } from 'react-native';
import picture from '@/assets/images/app-lock.png';
import { AutoLockSheet } from '@/components/app-lock/auto-lock-sheet';
import { SetPinSheet, VerifyPinSheet } from '@/components/app-lock/pin-sheets';
import { LOCK_TIMING_LABEL } from '@/components/app-lock/timing-labels';
import { useBiometricSetting } from '@/components/app-lock/use-biometric-setting';
import { AppSwitch } from '@/components/ui/app-switch';
import { Screen } from '@/components/ui/screen';
import { SettingsCard, SettingsNote, SettingsRow } from '@/components/ui/settings-card';
import { Toast } from '@/components/ui/toast';
import { FAILURE, useToast } from '@/hooks/use-toast';
import { useT } from '@/i18n/i18n';
import { logFailure } from '@/lib/errors';
import { useFrontScreen } from '@/navigation/front-screen';
import { goBack } from '@/navigation/go-back';
import { InertView } from '@/platform/views/inert-view';
import {
  disableAppLock,
  setAppLockPin,
  setAppLockTiming,
  useAppLock,
} from '@/services/app-lock/app-lock';
import { S } from '@/theme/tokens';

type Sheet = 'newPin' | 'verifyToDisable' | 'verifyToChange' | 'timing';

export default function AppLockScreen() {
  const t = useT();
  const { enabled, biometric, timing } = useAppLock();
  const { ifInFront } = useFrontScreen();
  const [sheet, setSheet] = useState<Sheet>();
  const [toast, showToast] = useToast(2300);
  const biometrics = useBiometricSetting(showToast);
  const close = () => setSheet(undefined);

  const tellFailure = (error: unknown) => {
    logFailure('[app-lock] Setting not saved:')(error);
    showToast('未能设置，请重试', FAILURE);
  };

  async function savePin(pin: string): Promise<void> {
    close();
    if (await setAppLockPin(pin)) showToast('已设置');
    else showToast('未能设置，请重试', FAILURE);
  }

  async function disable(): Promise<void> {
    close();
    await disableAppLock();
    ifInFront(goBack);
  }

  const unavailable = biometrics.isAvailable ? undefined : '暂不可用';
  const whyNoBiometrics = enabled ? unavailable : '请先开启应用锁';
  const note = enabled ? unavailable : '开启应用锁后可设置';
  /** Whether the switch can't be used. Pressing its row then tells the user why. */
  const isOnlyShown = whyNoBiometrics !== undefined && !biometrics.canChange;
  const biometricSwitch = (
    <AppSwitch
      value={biometric}
      accessibilityLabel={t('生物锁')}
      disabled={!biometrics.canChange}
      onValueChange={biometrics.change}
    />
  );
  return (
    <View style={styles.page}>
      <Screen title="应用锁" edges={['top', 'bottom']}>
        <ScrollView contentContainerStyle={styles.content}>
          <Image source={picture} style={styles.picture} />
          <SettingsCard>
            <SettingsRow
              label="应用锁"
              height={56}
              last
              right={
                <AppSwitch
                  value={enabled}
                  accessibilityLabel={t('应用锁')}
                  onValueChange={(isOn) => setSheet(isOn ? 'newPin' : 'verifyToDisable')}
                />
              }
            />
          </SettingsCard>
          <View>
            <SettingsCard>
              <SettingsRow
                label="生物锁"
                height={52}
                dim={!enabled || !(biometric || biometrics.isAvailable)}
                onPress={whyNoBiometrics ? () => showToast(whyNoBiometrics, FAILURE) : undefined}
                right={isOnlyShown ? <InertView>{biometricSwitch}</InertView> : biometricSwitch}
              />
              <SettingsRow
                label="自动锁定"
                height={52}
                dim={!enabled}
                value={LOCK_TIMING_LABEL[timing]}
                chevron
                last
                onPress={enabled ? () => setSheet('timing') : undefined}
              />
            </SettingsCard>
            {note && <SettingsNote text={note} />}
          </View>
          <SettingsCard>
            <SettingsRow
              label="修改应用锁密码"
              dim={!enabled}
              chevron
              last
              onPress={enabled ? () => setSheet('verifyToChange') : undefined}
            />
          </SettingsCard>
        </ScrollView>
      </Screen>

      {sheet === 'newPin' && (
        <SetPinSheet
          title={enabled ? '修改密码' : '设置密码'}
          onDone={(pin) => savePin(pin).catch(tellFailure)}
          onClose={close}
        />
      )}
      {sheet === 'verifyToChange' && (
        <VerifyPinSheet onPass={() => setSheet('newPin')} onClose={close} />
      )}
      {sheet === 'verifyToDisable' && (
        <VerifyPinSheet onPass={() => disable().catch(tellFailure)} onClose={close} />
      )}
      {sheet === 'timing' && (
        <AutoLockSheet
          value={timing}
          onPick={(picked) => {
            close();
            setAppLockTiming(picked).catch(tellFailure);
          }}
          onClose={close}
        />
      )}
      <Toast {...toast} />
    </View>
  );
}

const styles = StyleSheet.create({
  page: { flex: 1 },
  content: { gap: S.lg, padding: S.lg },
  picture: { alignSelf: 'center', height: 120, width: 120 },
});
