import { bytesToHex } from '@noble/hashes/utils.js';
import type { MessageApi } from '@/core/message-api';
import { decodeReceipt } from '@/services/chat/codecs/payloads';
import { resolveReceiptApply } from '@/services/chat/messages/receipt-exclusions';
import { noteReceiptApplied } from '@/services/relay/receipt-diagnostics';
import type { ReceiptLedger } from '@/services/relay/receipts/create-receipt-ledger';
import { MSG_TYPE } from '@/services/wire/message-types';
import type { ReceivedMessage } from './received-message';

interface IncomingReceiptPorts {
  chats: Pick<MessageApi, 'markSentDelivered' | 'markSentRead'>;
  receipts: Pick<ReceiptLedger, 'receiptCacheFor' | 'storeReceiptCache'>;
}

export async function applyReceipt(
  { chats, receipts }: IncomingReceiptPorts,
  { message, senderDid, deviceHex }: ReceivedMessage,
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
  const markSent = kind === 'read' ? chats.markSentRead : chats.markSentDelivered;
  markSent(senderDid, apply.marks, apply.exclusions);
  noteReceiptApplied(message, apply.marks);
}
