import { StyleSheet, View } from 'react-native';
import { StepHeader } from '@/components/account/step-header';
import { IconCopy16 } from '@/components/icons';
import { PayValueRow } from '@/components/payment/pay-info-card';
import { AppText } from '@/components/ui/app-text';
import { PrimaryButton } from '@/components/ui/primary-button';
import { Toast } from '@/components/ui/toast';
import { FAILURE, NOTICE_MS, useToast } from '@/hooks/use-toast';
import { useT } from '@/i18n/i18n';
import { logFailure } from '@/lib/errors';
import { copyText } from '@/platform/clipboard';
import { Pressable } from '@/platform/views/pressable';
import { QrCode } from '@/platform/views/qr-code';
import { C, FontFamily, R, S, T } from '@/theme/tokens';
import { FeeAmount, FeeBody, FeeCard, type FeeProps, NONE } from './fee-parts';
import { ProductBadge } from './product-badge';

const CODE_SIZE = 188;

/** Shows where to pay the registration fee, and from which address. */
export function RegistrationFeeView({ fee, network, payer, onBack }: FeeProps) {
  const t = useT();
  const { receiver, confirm } = fee;
  const [toast, showToast] = useToast(NOTICE_MS);

  const copy = () =>
    copyText(receiver).then(
      () => showToast(t('已复制收款地址')),
      (error) => {
        // A toast tells the user that the address wasn't copied. Otherwise they might pay to an
        // older one that is still on the clipboard.
        logFailure('[register-wallet] 复制收款地址失败:')(error);
        showToast(t('操作失败，请重试'), FAILURE);
      },
    );

  return (
    <>
      <StepHeader n={2} title="支付注册费" onBack={onBack} />
      <FeeBody>
        <FeeAmount />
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
        <FeeCard network={network}>
          <PayValueRow label="付款地址" value={payer || NONE} />
        </FeeCard>
        <AppText style={styles.warning}>请使用该地址付款，其它地址付款将无法关联到 DID</AppText>
      </FeeBody>
      <PrimaryButton
        label="我已付款"
        disabled={!receiver}
        variant={receiver ? 'solid' : 'muted'}
        onPress={confirm}
        height={52}
        style={styles.button}
      />
      <Toast {...toast} />
    </>
  );
}

function ReceiverLine({ fee, onCopy }: Pick<FeeProps, 'fee'> & { onCopy: () => void }) {
  const t = useT();
  const { receiver, areOptionsLoaded, hasLoadFailed, reload } = fee;
  if (hasLoadFailed) {
    return (
      <Pressable role="button" hitSlop={S.sm} onPress={reload}>
        <AppText raw style={styles.failure}>
          {`${t('收款信息加载失败')} ${t('点此重试')}`}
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

const styles = StyleSheet.create({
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
  receiver: { alignItems: 'center', flexDirection: 'row', gap: S.sm, maxWidth: 335 },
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
  button: { marginBottom: S.xl, marginHorizontal: S.xl, marginTop: S.sm },
});
