import { Pressable, ScrollView, StyleSheet, View } from 'react-native';
import { IconArrowUpRight13, IconCopy16 } from '@/components/icons';
import {
  PayDivider,
  PayInfoCard,
  PayNetworkRow,
  PayValueRow,
} from '@/components/payment/pay-info-card';
import { SpinnerRing, SuccessDisc } from '@/components/payment/payment-progress';
import { AppText } from '@/components/ui/app-text';
import { PrimaryButton } from '@/components/ui/primary-button';
import { Toast } from '@/components/ui/toast';
import { useNotice } from '@/hooks/use-notice';
import { t } from '@/i18n/i18n';
import { logFailure } from '@/lib/errors';
import { showAlert } from '@/platform/alert';
import { copyText } from '@/platform/clipboard';
import { openUrl } from '@/platform/linking';
import { QrCode } from '@/platform/qr-code';
import { C, FontFamily, R, S, T } from '@/theme/tokens';
import { ProductBadge } from './product-badge';
import { StepHeader } from './step-header';
import type { useRegistrationFee } from './use-registration-fee';

const CODE_SIZE = 188;
const AMBER = '#F59E0B';
const NONE = '—';

interface Payment {
  fee: ReturnType<typeof useRegistrationFee>;
  network: string;
  payer: string;
  onBack: () => void;
}

/** Where to pay the fee, and from which address. */
export function RegistrationFeeView({ fee, network, payer, onBack }: Payment) {
  const { receiver, confirm } = fee;
  const [notice, showNotice] = useNotice();

  function copy() {
    copyText(receiver).catch(logFailure('[register-wallet] 复制收款地址失败:'));
    showNotice(t('已复制收款地址'));
  }

  return (
    <>
      <StepHeader n={2} title="支付注册费" onBack={onBack} />
      <ScrollView contentContainerStyle={styles.body}>
        <Fee />
        <View style={styles.codeCard}>
          {receiver ? (
            <QrCode text={receiver} size={CODE_SIZE} errorLevel="Q" />
          ) : (
            <View style={styles.noCode} />
          )}
          <View style={styles.badge}>
            <ProductBadge size={36} />
          </View>
        </View>
        <ReceiverLine fee={fee} onCopy={copy} />
        <PayInfoCard style={styles.card}>
          <PayNetworkRow value={network} />
          <PayDivider />
          <PayValueRow label="付款地址" value={payer || NONE} />
        </PayInfoCard>
        <AppText style={styles.warning}>请使用该地址付款，其它地址付款将无法关联到 DID</AppText>
      </ScrollView>
      <PrimaryButton
        label="我已付款"
        disabled={!receiver}
        variant={receiver ? 'solid' : 'muted'}
        onPress={confirm}
        height={52}
        style={styles.button}
      />
      <Toast message={notice} />
    </>
  );
}

function ReceiverLine({ fee, onCopy }: Pick<Payment, 'fee'> & { onCopy: () => void }) {
  const { receiver, areOptionsLoaded, hasLoadFailed, reload } = fee;
  if (hasLoadFailed) {
    return (
      <Pressable role="button" hitSlop={S.sm} onPress={reload}>
        <AppText style={styles.failure}>
          {t('收款信息加载失败')} {t('点此重试')}
        </AppText>
      </Pressable>
    );
  }
  if (!receiver) {
    return (
      <AppText style={styles.pending}>
        {areOptionsLoaded ? '该网络暂无收款配置' : '加载中…'}
      </AppText>
    );
  }
  return (
    <Pressable role="button" onPress={onCopy} style={styles.receiver}>
      <AppText raw style={styles.address}>
        {receiver}
      </AppText>
      <IconCopy16 color={C.textSecondary} />
    </Pressable>
  );
}

interface Confirmation extends Payment {
  step: 'confirming' | 'paid' | 'notFound';
  /** Shows what the payer's address did. */
  explorerUrl: string | null;
  onContinue: () => void;
}

/** Whether the fee came. */
export function PaymentConfirmationView(props: Confirmation) {
  const { step, fee, network, payer, explorerUrl, onContinue, onBack } = props;
  const isPaid = step === 'paid';
  return (
    <>
      <StepHeader n={3} title={isPaid ? '已支付完成' : '支付确认中'} onBack={onBack} />
      <ScrollView contentContainerStyle={styles.body}>
        <View style={styles.progress}>
          {step === 'paid' && <SuccessDisc />}
          {step === 'confirming' && <SpinnerRing color={C.inkAccent} spin />}
          {step === 'notFound' && <SpinnerRing color={AMBER} full />}
        </View>
        <Fee color={isPaid ? C.callAccept : C.ink} />
        <PayInfoCard style={styles.card}>
          <PayNetworkRow value={network} />
          <PayDivider />
          <PayValueRow label="付款地址" value={payer || NONE} />
          <PayValueRow label="收款地址" value={fee.receiver || NONE} />
          <PayValueRow label="交易哈希" value={fee.payment?.txHash ?? NONE} singleLine />
        </PayInfoCard>
        {step === 'notFound' && explorerUrl && <ExplorerLink url={explorerUrl} />}
      </ScrollView>
      <PrimaryButton
        label="继续"
        disabled={!isPaid}
        variant={isPaid ? 'solid' : 'muted'}
        onPress={onContinue}
        height={50}
        style={styles.button}
      />
    </>
  );
}

function ExplorerLink({ url }: { url: string }) {
  const open = () =>
    openUrl(url).catch((error) => {
      logFailure(`[register-wallet] 打开区块链浏览器失败: ${url}`)(error);
      showAlert(t('无法打开浏览器'), t('请手动在区块链浏览器中查询该地址。'));
    });
  return (
    <Pressable role="link" hitSlop={S.sm} onPress={open} style={styles.explorer}>
      <AppText style={styles.explorerText}>未查询到支付记录</AppText>
      <IconArrowUpRight13 color={AMBER} />
    </Pressable>
  );
}

function Fee({ color = C.ink }: { color?: string }) {
  return (
    <View style={styles.fee}>
      <AppText raw style={[styles.amount, { color }]}>
        0.1
      </AppText>
      <AppText raw style={[styles.unit, { color }]}>
        USDT
      </AppText>
    </View>
  );
}

const styles = StyleSheet.create({
  body: { alignItems: 'center', gap: S.md, paddingBottom: S.md, paddingHorizontal: S.md },
  // The page is as white as the card.
  card: { borderColor: C.borderStrong, borderWidth: 1 },
  fee: { alignItems: 'baseline', flexDirection: 'row', gap: S.sm },
  amount: { fontFamily: FontFamily.bold, fontSize: 40, lineHeight: 48 },
  unit: { ...T.itemTitle },
  codeCard: {
    alignItems: 'center',
    backgroundColor: C.white,
    borderColor: C.borderStrong,
    borderRadius: R.xl,
    borderWidth: 1,
    justifyContent: 'center',
    padding: S.md,
  },
  noCode: { backgroundColor: C.divider, height: CODE_SIZE, width: CODE_SIZE },
  badge: {
    backgroundColor: C.white,
    borderRadius: R.pill,
    padding: S.xs,
    position: 'absolute',
  },
  receiver: {
    alignItems: 'center',
    flexDirection: 'row',
    gap: S.sm,
    maxWidth: 335,
  },
  address: {
    ...T.tinyMono,
    color: C.textSlate,
    flexShrink: 1,
    fontFamily: FontFamily.monoRegular,
    textAlign: 'center',
  },
  pending: { ...T.caption, color: C.textSecondary },
  failure: { ...T.caption, color: C.danger },
  warning: { ...T.caption, color: C.danger, textAlign: 'center' },
  progress: { height: 84, justifyContent: 'center', marginTop: S.xl },
  explorer: { alignItems: 'center', flexDirection: 'row', gap: S.xs },
  explorerText: { ...T.captionMedium, color: AMBER },
  button: { marginBottom: S.xl, marginHorizontal: S.xl, marginTop: S.sm },
});
