import { bytesToHex } from '@noble/hashes/utils.js';
import type { MessageCommands } from '@/core/message-commands';
import type { Did } from '@/lib/did';
import { decodeReceipt } from '@/services/chat/codecs/payloads';
import {
  type ReceiptCache,
  resolveReceiptApply,
} from '@/services/chat/messages/receipt-exclusions';
import { noteReceiptApplied } from '@/services/relay/receipt-diagnostics';
import type { ReceiptKind } from '@/services/relay/receipts/receipt-exclusion-dao';
import { MSG_TYPE } from '@/services/wire/message-types';
import type { ReceivedMessage } from './received-message';

export interface IncomingReceiptPorts
  extends Pick<MessageCommands, 'markSentDelivered' | 'markSentRead'> {
  receiptCacheFor(peer: Did, deviceHex: string, kind: ReceiptKind): Promise<ReceiptCache | null>;
  storeReceiptCache(
    peer: Did,
    deviceHex: string,
    kind: ReceiptKind,
    cache: ReceiptCache,
  ): Promise<void>;
}

export async function applyReceipt(
  ports: IncomingReceiptPorts,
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

  const cached = await ports.receiptCacheFor(senderDid, deviceHex, kind);
  const { apply, cache } = resolveReceiptApply({ decoded, ackMarks, cached });
  if (cache) await ports.storeReceiptCache(senderDid, deviceHex, kind, cache);
  if (!apply) return noteReceiptApplied(message);
  const markSent = kind === 'read' ? ports.markSentRead : ports.markSentDelivered;
  markSent(senderDid, apply.marks, apply.exclusions);
  noteReceiptApplied(message, apply.marks);
}
