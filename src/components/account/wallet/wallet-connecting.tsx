import { Pressable, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { IconCheck20 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { LoadingDots } from '@/components/ui/loading-dots';
import { LoadingRing } from '@/components/ui/loading-ring';
import { useT } from '@/i18n/i18n';
import type { WalletId } from '@/services/wallet/wallet-spec';
import { bottomGap } from '@/theme/layout';
import { C, R, S, T } from '@/theme/tokens';
import { ProductBadge } from './product-badge';
import { WalletIcon } from './wallet-icon';

const BADGE = 56;
const LINK = 32;
/** The distance from the buttons to the bottom edge in the design. */
const FOOTER_GAP = 74;

interface Props {
  walletId: WalletId;
  onBack: () => void;
}

/** Shown while a wallet app on this phone is being connected. */
export function WalletConnecting({ walletId, onBack }: Props) {
  const t = useT();
  const insets = useSafeAreaInsets();
  const footer = { paddingBottom: bottomGap(FOOTER_GAP, insets.bottom) };
  return (
    <View style={[styles.page, { paddingTop: insets.top + S.xxl }]}>
      <LoadingDots text={t('连接中…')} style={styles.title} />
      <View style={styles.pill}>
        <ProductBadge size={BADGE} />
        <View style={styles.link}>
          <IconCheck20 color={C.white} />
        </View>
        <View style={styles.wallet}>
          <WalletIcon id={walletId} size={40} />
        </View>
      </View>
      <View style={styles.gap} />
      <AppText style={styles.hint}>仅连接你信任的网站。</AppText>
      <View style={[styles.footer, footer]}>
        <Pressable
          role="button"
          onPress={onBack}
          style={({ pressed }) => [styles.half, styles.back, pressed && styles.pressed]}
        >
          <AppText style={styles.backText}>返回</AppText>
        </Pressable>
        <View style={[styles.half, styles.busy]}>
          <LoadingRing />
        </View>
      </View>
    </View>
  );
}

const styles = StyleSheet.create({
  page: { alignItems: 'center', flex: 1, paddingHorizontal: S.xl },
  title: { ...T.titleSm, color: C.ink },
  pill: {
    alignItems: 'center',
    backgroundColor: C.surfaceLilacSoft,
    borderRadius: R.pill,
    flexDirection: 'row',
    gap: S.lg,
    marginTop: S.xxl,
    paddingHorizontal: S.xl,
    paddingVertical: S.lg,
  },
  link: {
    alignItems: 'center',
    backgroundColor: C.inkAccent,
    borderRadius: LINK / 2,
    height: LINK,
    justifyContent: 'center',
    width: LINK,
  },
  wallet: {
    alignItems: 'center',
    backgroundColor: C.white,
    borderRadius: R.lg,
    height: BADGE,
    justifyContent: 'center',
    width: BADGE,
  },
  gap: { flex: 1 },
  hint: { ...T.caption, color: C.textSecondary, marginBottom: S.lg },
  footer: { alignSelf: 'stretch', flexDirection: 'row', gap: S.md },
  half: {
    alignItems: 'center',
    borderRadius: R.button,
    flex: 1,
    height: 50,
    justifyContent: 'center',
  },
  back: { backgroundColor: C.white, borderColor: C.switchOff, borderWidth: 1 },
  pressed: { opacity: 0.85 },
  backText: { ...T.buttonText, color: C.inkAccent },
  busy: { backgroundColor: C.borderStrong },
});
