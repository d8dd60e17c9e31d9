import { Image, Pressable, StyleSheet } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { logFailure } from '@/lib/errors';
import { HAS_APP_SETTINGS, openAppSettings } from '@/platform/app-settings';
import { STATE_ILLUSTRATION } from '@/theme/state-illustrations';
import { C } from '@/theme/tokens';
import { AnimatedBottomSheet } from './animated-bottom-sheet';
import { AppText } from './app-text';
import { PERMISSION_COPY, type PermissionScene } from './permission-copy';

interface Props {
  visible: boolean;
  scene: PermissionScene;
  onDismiss: () => void;
  /**
   * Called instead of opening the system's settings and calling `onDismiss`. In browsers, which
   * have no such settings, it means that the user has read where to give the permission.
   */
  onOpenSettings?: () => void;
}

/** Explains what a refused permission is needed for, and opens the system's settings. */
export function PermissionSheet({ visible, scene, onDismiss, onOpenSettings }: Props) {
  const { bottom } = useSafeAreaInsets();
  const { title, sub } = PERMISSION_COPY[scene];

  async function openSettings() {
    await openAppSettings().catch(logFailure('[permission] 打开系统设置失败:'));
    onDismiss();
  }

  return (
    <AnimatedBottomSheet
      aria-label={title}
      backdropColor="rgba(0,0,0,0.42)"
      fallbackHeight={420}
      onBackdropPress={onDismiss}
      onRequestClose={onDismiss}
      panelStyle={[styles.panel, { paddingBottom: 28 + bottom }]}
      visible={visible}
    >
      <Image
        resizeMode="contain"
        source={STATE_ILLUSTRATION.permission[scene]}
        style={styles.picture}
      />
      <AppText role="heading" style={styles.title}>
        {title}
      </AppText>
      <AppText style={styles.sub}>{sub}</AppText>
      {!HAS_APP_SETTINGS && (
        <AppText style={styles.sub}>
          点按地址栏旁的图标，在网站权限中选择允许，然后回到这里。
        </AppText>
      )}
      <Pressable
        role="button"
        onPress={onOpenSettings ?? openSettings}
        style={({ pressed }) => [styles.settings, pressed && styles.pressed]}
      >
        <AppText style={styles.settingsLabel}>{HAS_APP_SETTINGS ? '前往设置' : '知道了'}</AppText>
      </Pressable>
      {HAS_APP_SETTINGS && (
        <Pressable role="button" onPress={onDismiss} style={styles.decline}>
          <AppText style={styles.declineLabel}>暂不</AppText>
        </Pressable>
      )}
    </AnimatedBottomSheet>
  );
}

const styles = StyleSheet.create({
  panel: {
    alignItems: 'center',
    borderTopLeftRadius: 22,
    borderTopRightRadius: 22,
  },
  picture: { height: 120, marginTop: 15, width: 120 },
  title: {
    color: C.inkSheet,
    fontSize: 17,
    fontWeight: '700',
    includeFontPadding: false,
    lineHeight: 20.4,
    marginTop: 8,
  },
  sub: {
    color: C.textSecondary,
    fontSize: 14,
    includeFontPadding: false,
    lineHeight: 16.8,
    marginHorizontal: 24,
    marginTop: 7.6,
    textAlign: 'center',
  },
  settings: {
    alignItems: 'center',
    alignSelf: 'stretch',
    backgroundColor: C.inkAccent,
    borderRadius: 12,
    height: 50,
    justifyContent: 'center',
    marginHorizontal: 24,
    marginTop: 24.2,
  },
  pressed: { opacity: 0.85 },
  settingsLabel: {
    color: C.white,
    fontSize: 16,
    fontWeight: '500',
    includeFontPadding: false,
    lineHeight: 19.2,
  },
  decline: { marginTop: -1, paddingHorizontal: 24, paddingVertical: 13 },
  declineLabel: {
    color: C.textSecondary,
    fontSize: 15,
    includeFontPadding: false,
    lineHeight: 18,
  },
});
