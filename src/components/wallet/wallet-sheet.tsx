import { type ComponentType, useRef, useState, useSyncExternalStore } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { IconMetamask24, IconOkx24, IconTrust24, IconWalletconnect24 } from '@/components/icons';
import {
  AnimatedBottomSheet,
  type AnimatedBottomSheetHandle,
} from '@/components/ui/animated-bottom-sheet';
import { AppText } from '@/components/ui/app-text';
import { Spinner } from '@/components/ui/spinner';
import { TextButton } from '@/components/ui/text-button';
import { logFailure } from '@/lib/errors';
import { copyText } from '@/platform/clipboard';
import { QrCode } from '@/platform/views/qr-code';
import type { WalletKit } from '@/services/wallet/wallet-kit';
import { C, R, S, T } from '@/theme/tokens';

const CODE_SIZE = 220;

const ICONS: Record<string, ComponentType> = {
  metamask: IconMetamask24,
  okx: IconOkx24,
  trust: IconTrust24,
  other: IconWalletconnect24,
};

/** Lists the wallets on this phone, and shows a QR code that wallets on other phones can scan. */
export function WalletSheet({ kit }: { kit: WalletKit }) {
  const { isOpen, wallets, pairingUri, hasFailed } = useSyncExternalStore(
    kit.subscribe,
    kit.getSnapshot,
  );
  const sheet = useRef<AnimatedBottomSheetHandle>(null);
  const dismiss = () => sheet.current?.dismiss();
  const { bottom } = useSafeAreaInsets();

  return (
    <AnimatedBottomSheet
      ref={sheet}
      aria-label="选择钱包"
      visible={isOpen}
      backdropColor="rgba(0, 0, 0, 0.35)"
      panelStyle={[styles.panel, { paddingBottom: Math.max(S.xl, bottom + S.md) }]}
      onBackdropPress={dismiss}
      onRequestClose={dismiss}
      onDismissed={kit.close}
    >
      <AppText role="heading" style={styles.title}>
        选择钱包
      </AppText>
      {wallets.map((wallet) => {
        const Icon = ICONS[wallet.id];
        return (
          <Pressable
            key={wallet.id}
            role="button"
            disabled={!pairingUri}
            onPress={() => kit.choose(wallet)}
            style={({ pressed }) => [styles.row, (pressed || !pairingUri) && styles.dim]}
          >
            {Icon && <Icon />}
            <AppText style={styles.name}>{wallet.displayName}</AppText>
          </Pressable>
        );
      })}
      <AppText style={styles.hint}>扫描二维码</AppText>
      <View style={styles.code}>
        {pairingUri && !hasFailed && <QrCode text={pairingUri} size={CODE_SIZE} quietZone={S.md} />}
        {!pairingUri && !hasFailed && (
          <>
            <Spinner />
            <AppText style={styles.hint}>二维码生成中…</AppText>
          </>
        )}
        {hasFailed && (
          <Pressable role="button" onPress={kit.open}>
            <AppText style={styles.retry}>加载失败 · 点按重试</AppText>
          </Pressable>
        )}
      </View>
      {pairingUri && !hasFailed && <CopyButton key={pairingUri} text={pairingUri} />}
    </AnimatedBottomSheet>
  );
}

/**
 * Copies the address in the QR code, for a wallet on this phone that the app can't open: the wallet
 * can't scan the phone's own screen.
 */
function CopyButton({ text }: { text: string }) {
  const [isCopied, setCopied] = useState(false);
  const copy = () =>
    copyText(text).then(() => setCopied(true), logFailure('[wallet-kit] 复制失败:'));
  return (
    <View style={styles.copy}>
      <TextButton label={isCopied ? '已复制' : '复制'} onPress={copy} />
    </View>
  );
}

const styles = StyleSheet.create({
  panel: {
    backgroundColor: C.bgPage,
    borderTopLeftRadius: R.xxl,
    borderTopRightRadius: R.xxl,
    gap: S.sm,
    paddingHorizontal: S.lg,
    paddingTop: S.xl,
  },
  title: { ...T.itemTitle, color: C.ink, marginBottom: S.sm, textAlign: 'center' },
  row: {
    alignItems: 'center',
    backgroundColor: C.white,
    borderRadius: R.lg,
    flexDirection: 'row',
    gap: S.md,
    height: 56,
    paddingHorizontal: S.lg,
  },
  dim: { opacity: 0.5 },
  name: { ...T.bodyMedium, color: C.ink },
  hint: { ...T.caption, color: C.textSecondary, marginTop: S.sm, textAlign: 'center' },
  code: {
    alignItems: 'center',
    alignSelf: 'center',
    backgroundColor: C.white,
    borderRadius: R.lg,
    height: CODE_SIZE,
    justifyContent: 'center',
    overflow: 'hidden',
    width: CODE_SIZE,
  },
  copy: { alignSelf: 'center', marginTop: S.sm },
  retry: { ...T.captionMedium, color: C.inkAccent, padding: S.lg, textAlign: 'center' },
});
