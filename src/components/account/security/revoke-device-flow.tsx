import { useRef, useState } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { showFailure } from '@/components/account/show-failure';
import { TwoFactorPrompt } from '@/components/account/two-factor-prompt';
import {
  AnimatedBottomSheet,
  type AnimatedBottomSheetHandle,
} from '@/components/ui/animated-bottom-sheet';
import { AppText } from '@/components/ui/app-text';
import { Spinner } from '@/components/ui/spinner';
import { WalletKitPageHost } from '@/components/wallet/wallet-kit-boundary';
import { t } from '@/i18n/i18n';
import type { Did } from '@/lib/did';
import { goWelcome } from '@/navigation/go-root';
import { showAlert } from '@/platform/alert';
import { clearDeviceSessionForDid } from '@/services/e2ee/device-session';
import { revokeDevice } from '@/services/identity';
import { logout, useAuth } from '@/state/chats';
import { C, R, S, T } from '@/theme/tokens';
import { useOwnerAction } from './use-owner-action';

const FAILED = '移除失败';

interface Props {
  /**
   * The device's public key, 64 hex digits. A device that the store lists without this key can't be
   * removed.
   */
  signerPub: string | undefined;
  isCurrent: boolean;
  onClose: () => void;
  onRemoved: () => void;
}

/** Removes a device from the signed-in identity. */
export function RevokeDeviceFlow({ signerPub, isCurrent, onClose, onRemoved }: Props) {
  const auth = useAuth();
  const { bottom } = useSafeAreaInsets();
  const sheet = useRef<AnimatedBottomSheetHandle>(null);
  const [isRemoved, setRemoved] = useState(false);
  const { isRunning, start, promptProps } = useOwnerAction({
    failureTitle: FAILED,
    isFinal: true,
    async act(credential, password) {
      await revokeDevice(credential, auth.did, signerPub ?? '', password);
      if (isCurrent) return leaveIdentity(auth.did);
      setRemoved(true);
      showAlert(t('已移除'), t('该设备已从你的账户移除。'), [
        { label: t('好'), onPress: onRemoved },
      ]);
    },
  });

  function remove() {
    if (auth.did && signerPub) void start(auth);
    else showFailure(FAILED, '缺少设备信息。');
  }

  const close = () => {
    if (!isRunning) sheet.current?.dismiss();
  };
  return (
    <AnimatedBottomSheet
      ref={sheet}
      visible
      aria-label="移除设备"
      backdropColor="rgba(8, 11, 20, 0.5)"
      statusBarTranslucent
      onBackdropPress={close}
      onRequestClose={close}
      onDismissed={onClose}
      panelStyle={[styles.panel, { paddingBottom: bottom + S.md }]}
    >
      {isRunning && !isRemoved && (
        <View style={[styles.card, styles.progress]}>
          <Spinner size="large" color={C.danger} />
          <AppText style={styles.progressTitle}>正在确认移除…</AppText>
          <AppText style={styles.message}>请完成身份验证以确认移除该设备…</AppText>
        </View>
      )}
      {!isRunning && (
        <>
          <View style={styles.card}>
            <AppText style={[styles.message, styles.warning]}>
              移除后该设备立即下线，需重新登录
            </AppText>
            <Choice label="移除设备" color={C.danger} onPress={remove} />
          </View>
          <View style={styles.card}>
            <Choice label="取消" color={C.ink} onPress={close} />
          </View>
        </>
      )}
      {/*
       * The password prompt is a window, too. While the sheet is open, iPhones only show windows
       * that are rendered inside it.
       */}
      <TwoFactorPrompt
        {...promptProps}
        onFetchHint={undefined}
        submitLabel="验证并移除"
        busyLabel="移除中…"
      />
      <View style={styles.aboveSheet}>
        <WalletKitPageHost />
      </View>
    </AnimatedBottomSheet>
  );
}

/**
 * Signs out after the user has removed this device from their identity, and deletes the device's
 * keys. Otherwise the next sign-in on this phone would use them again.
 */
async function leaveIdentity(did: Did): Promise<void> {
  logout();
  await clearDeviceSessionForDid(did);
  goWelcome(t('本设备已移除,请重新登录'));
}

interface ChoiceProps {
  label: string;
  color: string;
  onPress: () => void;
}

function Choice({ label, color, onPress }: ChoiceProps) {
  return (
    <Pressable
      role="button"
      onPress={onPress}
      style={({ pressed }) => [styles.choice, pressed && styles.pressed]}
    >
      <AppText style={[T.itemTitle, { color }]}>{label}</AppText>
    </Pressable>
  );
}

const styles = StyleSheet.create({
  panel: {
    backgroundColor: 'transparent',
    gap: S.sm,
    overflow: 'visible',
    paddingHorizontal: S.md,
  },
  card: { backgroundColor: C.white, borderRadius: R.lg, overflow: 'hidden' },
  progress: { alignItems: 'center', gap: S.md, padding: S.xxl },
  progressTitle: { ...T.itemTitle, color: C.ink },
  message: { ...T.caption, color: C.textSecondary, textAlign: 'center' },
  warning: { borderBottomColor: C.divider, borderBottomWidth: 1, padding: S.lg },
  // The notice that the wallet waits for a signature appears in the space above the sheet, so that
  // it doesn't cover the sheet's text.
  aboveSheet: {
    bottom: '100%',
    height: 200,
    left: 0,
    pointerEvents: 'box-none',
    position: 'absolute',
    right: 0,
  },
  choice: { alignItems: 'center', height: 56, justifyContent: 'center' },
  pressed: { backgroundColor: C.bgPage },
});
