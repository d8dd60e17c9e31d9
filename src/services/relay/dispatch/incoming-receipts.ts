import { bytesToHex } from '@noble/hashes/utils.js';
import type { MessageApi } from '@/core/message-api';
import { logFailure } from '@/lib/errors';
import { decodeReceipt } from '@/services/chat/codecs/payloads';
import { resolveReceiptApply } from '@/services/chat/messages/receipt-exclusions';
import type { ReceiveSource } from '@/services/relay/inbound/journal/inbound-journal';
import { noteReceiptApplied } from '@/services/relay/receipt-diagnostics';
import type { ReceiptLedger } from '@/services/relay/receipts/receipt-ledger';
import { MSG_TYPE } from '@/services/wire/message-types';
import type { OwnCopies } from './own-copies';
import type { ReceivedMessage } from './received-message';

export interface IncomingReceiptPorts {
  chats: Pick<MessageApi, 'markSentDelivered' | 'markSentRead'>;
  receipts: Pick<ReceiptLedger, 'receiptCacheFor' | 'storeReceiptCache'>;
  ownCopies: Pick<OwnCopies, 'fetchFor'>;
}

export async function applyReceipt(
  { chats, receipts, ownCopies }: IncomingReceiptPorts,
  { message, senderDid, deviceHex }: ReceivedMessage,
  source: ReceiveSource,
): Promise<void> {
  const { plaintext, ackMarks: inTheOpen = [] } = message;
  const kind = message.messageType === MSG_TYPE.READ ? 'read' : 'delivered';
  const decoded = plaintext ? decodeReceipt(plaintext) : null;
  const ackMarks = inTheOpen.map(({ senderDeviceId, watermarkSeq }) => ({
    deviceHex: bytesToHex(senderDeviceId),
    seq: watermarkSeq,
  }));
  if (!decoded && ackMarks.length === 0) return noteReceiptApplied(message);

  const cached = await receipts.receiptCacheFor(senderDid, deviceHex, kind);
  const { apply, cache } = resolveReceiptApply({ decoded, ackMarks, cached });
  if (cache) await receipts.storeReceiptCache(senderDid, deviceHex, kind, cache);
  if (!apply) return noteReceiptApplied(message);
  const markSent = () => {
    const mark = kind === 'read' ? chats.markSentRead : chats.markSentDelivered;
    mark(senderDid, apply.marks, apply.exclusions);
  };
  markSent();
  noteReceiptApplied(message, apply.marks);

  // Messages that the receipt names but this device lacks are only fetched after a live receipt. A
  // store delivers them along with the receipt.
  if (source === 'store') return;
  ownCopies
    .fetchFor(senderDid, apply.marks)
    .then((mayHaveCome) => mayHaveCome && markSent())
    .catch(logFailure('[relay-service] Own messages of other devices not fetched:'));
}
