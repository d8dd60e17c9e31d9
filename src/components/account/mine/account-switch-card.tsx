import { Image, StyleSheet, View } from 'react-native';
import ring from '@/assets/icons/account-switch-ring.png';
import { AppText } from '@/components/ui/app-text';
import { Spinner } from '@/components/ui/spinner';
import { TurningBox } from '@/components/ui/turning-box';
import { useT } from '@/i18n/i18n';
import { Modal } from '@/platform/views/modal';
import { C, R, S, T } from '@/theme/tokens';
import type { SwitchCard } from './use-identity-switching';

const RING_BOX = 32;
const RING = 37;

/** Names the identity that is being switched to or signed out. The card blocks all other input. */
export function AccountSwitchCard({ phase, name }: SwitchCard) {
  const isWide = phase !== 'switching';
  const hint = phase === 'signing-out' ? '正在退出' : '正在切换到';
  return (
    <Modal aria-label={useT()(hint)} animationType="fade" transparent visible>
      <View style={styles.scrim}>
        <View role="status" style={[styles.card, isWide && styles.wide]}>
          {isWide ? <AccountSwitchRing /> : <Spinner />}
          <AppText style={styles.hint}>{hint}</AppText>
          <AppText raw numberOfLines={1} style={styles.name}>
            {`「${name}」`}
          </AppText>
        </View>
      </View>
    </Modal>
  );
}

export const AccountSwitchRing = () => (
  <TurningBox period={1200} size={RING_BOX}>
    <Image source={ring} style={styles.ring} />
  </TurningBox>
);

const styles = StyleSheet.create({
  scrim: { backgroundColor: 'rgba(0, 0, 0, 0.3)', flex: 1 },
  card: {
    alignItems: 'center',
    alignSelf: 'center',
    backgroundColor: C.white,
    borderRadius: R.lg,
    gap: S.sm,
    height: 132,
    justifyContent: 'center',
    paddingHorizontal: S.sm,
    position: 'absolute',
    top: '42%',
    width: 180,
  },
  wide: { width: 280 },
  hint: { ...T.caption, color: C.textSecondary, marginTop: S.xs },
  name: { ...T.bodyMedium, color: C.ink, maxWidth: '100%' },
  ring: {
    height: RING,
    left: (RING_BOX - RING) / 2,
    position: 'absolute',
    top: (RING_BOX - RING) / 2,
    width: RING,
  },
});
