import { useEffect, useRef, useState } from 'react';
import { t } from '@/i18n/i18n';
import { logFailure, messageOf } from '@/lib/errors';
import { showAlert } from '@/platform/alert';
import { ServiceError } from '@/services/identity';
import { newPaymentFlowId, paymentError, paymentTrace } from '@/services/payment/payment-trace';
import {
  getPayOptions,
  type PaymentCancelFlag,
  type PayOption,
  REGISTRATION_PAYMENT_WINDOW_SECONDS,
  registrationMinimumRaw,
  waitForIncomingPayment,
} from '@/services/payment/registration-payment';
import {
  type ConfirmedPayment,
  keepPayment,
  unusedPayment,
  usedPayments,
} from '@/services/payment/unused-payments';

const TIMEOUT_MS = 180_000;

interface Options {
  /** Whether the screen needs the address to pay to. It is loaded then. */
  isDue: boolean;
  /** The blockchain, by the name that the payment server uses. */
  chain: string;
  payer: string;
  onStep: (step: 'confirming' | 'paid' | 'notFound') => void;
}

/** Finds the address for the registration fee, and checks whether the payment has arrived. */
export function useRegistrationFee({ isDue, chain, payer, onStep }: Options) {
  const [options, setOptions] = useState<PayOption[]>();
  const [hasLoadFailed, setLoadFailed] = useState(false);
  const [payment, setPayment] = useState<ConfirmedPayment | null>(null);
  const running = useRef<PaymentCancelFlag>(undefined);
  /**
   * The hash of a payment that the registration refused. The next search asks the blockchain again,
   * instead of using this payment from storage.
   */
  const refused = useRef<string>(undefined);

  const isLoading = isDue && !options && !hasLoadFailed;
  useEffect(() => {
    if (!isLoading) return;
    getPayOptions()
      .then((answer) => setOptions(answer.options))
      .catch((error) => {
        logFailure('[register-wallet] 拉取付款选项失败(scan /v1/pay-options):')(error);
        setLoadFailed(true);
      });
  }, [isLoading]);

  useEffect(() => () => cancel(running.current), []);

  const option = options?.find((each) => each.chain === chain);

  async function confirm(): Promise<void> {
    if (!option || !payer) {
      showAlert(t('收款信息未就绪'), t('该链的收款信息还在加载，请稍候重试或换一条链。'));
      return;
    }
    cancel(running.current);
    const flag = { cancelled: false };
    running.current = flag;
    const flowId = newPaymentFlowId();
    onStep('confirming');
    try {
      const known = await unusedPayment(payer);
      if (flag.cancelled) return;
      if (known?.chain === chain && known.txHash !== refused.current) return resume(known);
      const { tx_hash: txHash, amount } = await waitForFee(option, payer, flowId, flag);
      const found = { chain, payer, txHash, flowId };
      await keepPayment(found);
      if (flag.cancelled) return;
      paymentTrace(flowId, 'screen.paid', { txHash, amountRaw: amount, chain });
      resume(found);
    } catch (error) {
      if (flag.cancelled) return;
      paymentTrace(flowId, 'screen.error', { phase: 'payment-query', ...paymentError(error) });
      console.warn('[register-wallet] 扫链未确认到付款:', messageOf(error));
      onStep('notFound');
    }
  }

  function resume(found: ConfirmedPayment): void {
    setPayment(found);
    onStep('paid');
  }

  /**
   * Stops looking for the user's payment, and puts aside one that was found. The next search can
   * find it again.
   */
  function discard(): void {
    cancel(running.current);
    setPayment(null);
  }

  return {
    /** The address to pay to. Empty until it is loaded, or if the chosen blockchain has none. */
    receiver: option?.address ?? '',
    areOptionsLoaded: options !== undefined,
    hasLoadFailed,
    reload: () => setLoadFailed(false),
    payment,
    /** Continues with a payment that was made earlier. */
    resume,
    /** Looks for the payment, for three minutes at most. */
    confirm,
    discard,
    /** Discards a payment that the registration refused. */
    refuse(): void {
      refused.current = payment?.txHash;
      discard();
    },
  };
}

async function waitForFee(
  option: PayOption,
  payer: string,
  flowId: string,
  signal: PaymentCancelFlag,
) {
  const { chain, address: to, token } = option;
  const minimumTotalRaw = registrationMinimumRaw(chain, token);
  if (!minimumTotalRaw) {
    throw new ServiceError('ERR_BAD_REQUEST', 'Unsupported registration payment asset');
  }
  return waitForIncomingPayment({
    ...{ chain, payer, to, token, minimumTotalRaw, signal },
    isUsed: await usedPayments(),
    diagnosticId: flowId,
    windowSeconds: REGISTRATION_PAYMENT_WINDOW_SECONDS,
    timeoutMs: TIMEOUT_MS,
  });
}

function cancel(flag: PaymentCancelFlag | undefined): void {
  if (flag) flag.cancelled = true;
}
