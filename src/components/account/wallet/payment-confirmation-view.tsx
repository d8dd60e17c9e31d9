import { StyleSheet, View } from 'react-native';
import { showFailure } from '@/components/account/show-failure';
import { StepHeader } from '@/components/account/step-header';
import { IconArrowUpRight13 } from '@/components/icons';
import { PayValueRow } from '@/components/payment/pay-info-card';
import { RING_OVERHANG, SpinnerRing, SuccessDisc } from '@/components/payment/payment-progress';
import { AppText } from '@/components/ui/app-text';
import { PrimaryButton } from '@/components/ui/primary-button';
import { logFailure } from '@/lib/errors';
import { openUrl } from '@/platform/linking';
import { Pressable } from '@/platform/views/pressable';
import { C, S, T } from '@/theme/tokens';
import { FEE_GAP, FeeAmount, FeeBody, FeeCard, type FeeProps, NONE } from './fee-parts';

const AMBER = '#F59E0B';
/** The gap between the progress ring and the amount, without the gap that the page itself adds. */
const PROGRESS_GAP = 16 - FEE_GAP;

const RINGS = {
  confirming: <SpinnerRing color={C.inkAccent} spin />,
  paid: <SuccessDisc />,
  notFound: <SpinnerRing color={AMBER} full />,
};

interface Props extends FeeProps {
  step: keyof typeof RINGS;
  /** A web page with the transactions of the payer's address. */
  explorerUrl: string | null;
  onContinue: () => void;
}

/** Shows whether the registration fee has arrived. */
export function PaymentConfirmationView(props: Props) {
  const { step, fee, network, payer, explorerUrl, onContinue, onBack } = props;
  const isPaid = step === 'paid';
  return (
    <>
      <StepHeader n={3} title={isPaid ? '已支付完成' : '支付确认中'} onBack={onBack} />
      <FeeBody>
        <View style={isPaid ? styles.disc : styles.ring}>{RINGS[step]}</View>
        <FeeAmount color={isPaid ? C.callAccept : C.ink} />
        <FeeCard network={network}>
          <PayValueRow label="付款地址" value={payer || NONE} />
          <PayValueRow label="收款地址" value={fee.receiver || NONE} />
          <PayValueRow label="交易哈希" value={fee.payment?.txHash ?? NONE} singleLine />
        </FeeCard>
        {step === 'notFound' && explorerUrl && <ExplorerLink url={explorerUrl} />}
      </FeeBody>
      <PrimaryButton
        label="继续"
        disabled={!isPaid}
        variant={isPaid ? 'solid' : 'muted'}
        onPress={onContinue}
        style={styles.button}
      />
    </>
  );
}

function ExplorerLink({ url }: { url: string }) {
  const open = () =>
    openUrl(url).catch((error) => {
      logFailure(`[register-wallet] 打开区块链浏览器失败: ${url}`)(error);
      showFailure('无法打开浏览器', '请手动在区块链浏览器中查询该地址。');
    });
  return (
    <Pressable role="link" hitSlop={S.sm} onPress={open} style={styles.explorer}>
      <AppText style={styles.explorerText}>未查询到支付记录</AppText>
      <IconArrowUpRight13 color={AMBER} />
    </Pressable>
  );
}

const styles = StyleSheet.create({
  disc: { marginBottom: PROGRESS_GAP, marginTop: S.xl },
  ring: { marginBottom: PROGRESS_GAP - RING_OVERHANG, marginTop: S.xl },
  explorer: { alignItems: 'center', flexDirection: 'row', gap: S.xs },
  explorerText: { ...T.captionMedium, color: AMBER },
  button: { marginBottom: S.xl, marginHorizontal: S.xl, marginTop: S.sm },
});
