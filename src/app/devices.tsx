import { router, useFocusEffect } from 'expo-router';
import { useCallback, useRef, useState } from 'react';
import { Pressable, ScrollView, StyleSheet, View } from 'react-native';
import { DEVICE_LIMIT, type DeviceListItem, loadDevices } from '@/components/account/devices-data';
import { DeviceRow } from '@/components/account/security/device-row';
import { RevokeDeviceFlow } from '@/components/account/security/revoke-device-flow';
import { IconChevronRight16, IconScan20 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { Boundary } from '@/components/ui/boundary';
import { EmptyHint } from '@/components/ui/empty-hint';
import { Screen } from '@/components/ui/screen';
import { SettingsCard } from '@/components/ui/settings-card';
import { Spinner } from '@/components/ui/spinner';
import { WalletKitBoundary } from '@/components/wallet/wallet-kit-boundary';
import { useT } from '@/i18n/i18n';
import { logFailure } from '@/lib/errors';
import { showAlert } from '@/platform/alert';
import { C, S, T } from '@/theme/tokens';

/**
 * The list is reloaded while it is visible, because a new device appears in it only after signing
 * in.
 */
const RELOAD_MS = 5000;

export default function DevicesScreen() {
  const t = useT();
  const { devices, hasFailed, reload } = useDevices();
  const [leaving, setLeaving] = useState<DeviceListItem | null>(null);

  function remove(device: DeviceListItem) {
    if (device.signerPub) return setLeaving(device);
    showAlert(
      t('暂无法删除'),
      t('该设备缺少 signer_pub,无法定位吊销目标,请稍后重试或确认设备列表已刷新。'),
    );
  }

  return (
    <Screen title="设备" edges={['top', 'bottom']}>
      <ScrollView contentContainerStyle={styles.page}>
        <ScanCard />
        <AppText style={styles.count}>
          {t('已登录设备 · {n}/{max}', { n: devices?.length ?? 0, max: DEVICE_LIMIT })}
        </AppText>
        {!devices && <Spinner style={styles.state} />}
        {devices?.length === 0 && (
          <EmptyHint style={styles.state}>
            {hasFailed ? '网络错误，请重试' : '暂无设备记录'}
          </EmptyHint>
        )}
        {devices && devices.length > 0 && (
          <SettingsCard>
            {devices.map((device, place) => (
              <Boundary key={device.id} value={device}>
                <DeviceRow {...device} isFirst={place === 0} onRemove={() => remove(device)} />
              </Boundary>
            ))}
          </SettingsCard>
        )}
      </ScrollView>
      {leaving && (
        <WalletKitBoundary>
          <RevokeDeviceFlow
            signerPub={leaving.signerPub}
            isCurrent={leaving.current}
            onClose={() => setLeaving(null)}
            onRemoved={() => {
              setLeaving(null);
              void reload();
            }}
          />
        </WalletKitBoundary>
      )}
    </Screen>
  );
}

/**
 * The list of devices. It is loaded each time the screen comes to the front, and again at
 * intervals.
 */
function useDevices() {
  const [devices, setDevices] = useState<DeviceListItem[] | null>(null);
  const [hasFailed, setFailed] = useState(false);
  const isInFront = useRef(false);

  const reload = useCallback(async () => {
    const loaded = await loadDevices().catch(logFailure('[devices] 设备列表读取失败:'));
    if (!isInFront.current) return;
    setFailed(!loaded);
    // If loading fails, the previous list stays visible.
    setDevices((before) => loaded ?? before ?? []);
  }, []);

  useFocusEffect(
    useCallback(() => {
      isInFront.current = true;
      void reload();
      const timer = setInterval(reload, RELOAD_MS);
      return () => {
        clearInterval(timer);
        isInFront.current = false;
      };
    }, [reload]),
  );

  return { devices, hasFailed, reload };
}

function ScanCard() {
  return (
    <SettingsCard>
      <Pressable
        role="button"
        onPress={() => router.push('/scan-camera')}
        style={({ pressed }) => [styles.scan, pressed && styles.pressed]}
      >
        <IconScan20 size={24} color={C.inkAccent} />
        <View style={styles.scanTexts}>
          <AppText style={styles.scanTitle}>扫描二维码</AppText>
          <AppText style={styles.scanNote}>扫描新设备上的二维码，确认登录</AppText>
        </View>
        <IconChevronRight16 color={C.chevron} />
      </Pressable>
    </SettingsCard>
  );
}

const styles = StyleSheet.create({
  page: { gap: S.md, padding: S.lg },
  scan: { alignItems: 'center', flexDirection: 'row', gap: S.md, padding: S.lg },
  scanTexts: { flex: 1, gap: S.xxs },
  scanTitle: { ...T.bodyMedium, color: C.ink },
  scanNote: { ...T.tiny, color: C.textSecondary },
  pressed: { opacity: 0.6 },
  count: { ...T.caption, color: C.textSecondary, marginLeft: S.xs, marginTop: S.sm },
  state: { marginTop: 48 },
});
