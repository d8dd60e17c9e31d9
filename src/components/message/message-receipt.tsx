import { View } from 'react-native';
import {
  IconReceiptClock11,
  IconReceiptTick,
  RECEIPT_CLOCK,
  RECEIPT_TICK_W,
  RECEIPT_TICKS_W,
} from '@/components/icons';
import { useT } from '@/i18n/i18n';
import type { MessageStatus } from '@/services/chat/chat-records';
import { receiptColor, scrimReceiptColor } from '@/theme/bubble-metrics';

export const RECEIPT_TEST_ID = {
  sending: 'receipt-clock',
  sent: 'receipt-tick-single',
  delivered: 'receipt-tick-double-dim',
  read: 'receipt-tick-double-read',
} as const;

type StatusWithReceipt = keyof typeof RECEIPT_TEST_ID;

const WIDTHS: Record<StatusWithReceipt, number> = {
  sending: RECEIPT_CLOCK,
  sent: RECEIPT_TICK_W,
  delivered: RECEIPT_TICKS_W,
  read: RECEIPT_TICKS_W,
};

/** Texts for screen readers. */
const LABELS: Record<StatusWithReceipt, string> = {
  sending: '发送中',
  sent: '已发送',
  delivered: '已送达',
  read: '已读',
};

const hasReceipt = (status?: MessageStatus): status is StatusWithReceipt =>
  status !== undefined && status in WIDTHS;

export const receiptWidth = (status?: MessageStatus): number =>
  hasReceipt(status) ? WIDTHS[status] : 0;

interface Props {
  status?: MessageStatus;
  /** Whether the receipt lies on a darkened part of a picture or video. */
  onScrim?: boolean;
}

/** Shows whether the user's own message was sent, delivered and read. */
export function MessageReceipt({ status, onScrim = false }: Props) {
  const t = useT();
  if (!hasReceipt(status)) return null;
  const color = onScrim ? scrimReceiptColor(status) : receiptColor(status);
  const testID = RECEIPT_TEST_ID[status];
  return (
    <View role="img" aria-label={t(LABELS[status])}>
      {status === 'sending' ? (
        <IconReceiptClock11 color={color} testID={testID} />
      ) : (
        <IconReceiptTick double={status !== 'sent'} color={color} testID={testID} />
      )}
    </View>
  );
}
