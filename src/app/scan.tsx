import type { ReactNode } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import appIcon from '@/assets/images/icon.png';
import { BusyOverlay } from '@/components/account/security/busy-overlay';
import { usePairingCode } from '@/components/account/security/use-pairing-code';
import { IconRefresh16 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { Screen } from '@/components/ui/screen';
import { Spinner } from '@/components/ui/spinner';
import { useT } from '@/i18n/i18n';
import { QrCode } from '@/platform/views/qr-code';
import { C, R, S, T } from '@/theme/tokens';

const CODE_SIZE = 200;

const LOGO = { source: appIcon, size: 56, backgroundColor: C.inkAccent };

/** Shows a code. A signed-in device scans it to let this device into its identity. */
export default function ScanLoginScreen() {
  const t = useT();
  const { qr, isExpired, isSigningIn, renew } = usePairingCode();

  function codeOrState(): ReactNode {
    if (!qr) {
      return (
        <>
          <Spinner />
          <AppText style={styles.state}>二维码生成中…</AppText>
        </>
      );
    }
    if (isExpired) {
      return (
        <Pressable role="button" onPress={renew} style={styles.expired}>
          <IconRefresh16 size={32} color={C.inkAccent} />
          <AppText style={styles.state}>二维码已失效，点击刷新</AppText>
        </Pressable>
      );
    }
    return (
      <View role="img" aria-label={t('登录设备扫码')}>
        <QrCode text={qr} size={CODE_SIZE} errorLevel="M" logo={LOGO} />
      </View>
    );
  }

  return (
    <Screen title="扫码登录" edges={['top', 'bottom']}>
      <View style={styles.content}>
        <View style={styles.card}>{codeOrState()}</View>
        <AppText style={styles.note}>登录设备扫码</AppText>
      </View>
      {isSigningIn && <BusyOverlay text="已授权,正在登录…" />}
    </Screen>
  );
}

const styles = StyleSheet.create({
  content: { alignItems: 'center', gap: S.xl, paddingTop: 64 },
  card: {
    alignItems: 'center',
    backgroundColor: C.white,
    borderRadius: R.xxl,
    gap: S.md,
    height: CODE_SIZE + 2 * S.xl,
    justifyContent: 'center',
    width: CODE_SIZE + 2 * S.xl,
  },
  expired: { alignItems: 'center', gap: S.md, justifyContent: 'center', padding: S.lg },
  state: { ...T.hint, color: C.textSecondary, textAlign: 'center' },
  note: { ...T.body, color: C.textSecondary },
});
