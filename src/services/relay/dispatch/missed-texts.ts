import type { MessageApi } from '@/core/message-api';
import { serverTimeNow } from '@/core/server-clock';
import { sentTime } from '@/services/chat/display-time';
import type { ReceiptLedger } from '@/services/relay/receipts/receipt-ledger';
import type { ReceivedMessage } from './received-message';

const DAY_MS = 24 * 3_600_000;
/** Stores delete messages after two weeks. Some keep them for longer. */
const STORED_MS = 14 * DAY_MS;

export interface MissedTextPorts {
  chats: Pick<MessageApi, 'isLoaded' | 'snapshot'>;
  receipts: Pick<ReceiptLedger, 'recordMissed' | 'recordAccepted'>;
}

/**
 * The receipt for a message also acknowledges earlier texts. This keeps it from acknowledging those
 * that can't come any more: from before the user signed in on this device, and those that stores
 * have deleted while it was off. Perhaps nobody has read them.
 */
export function createMissedTexts({ chats, receipts }: MissedTextPorts) {
  /** The number of the last text from each device that seemed to be missing. */
  const missedUpTo = new Map<string, number>();

  return function leaveOutMissed(received: ReceivedMessage): void {
    const { message, ownDid, senderDid, deviceHex } = received;
    const { seq } = message;
    if (!chats.isLoaded()) return;
    const device = `${ownDid}|${senderDid}|${deviceHex}`;
    // A live message may come before hundreds that wait in a store. The first of these shows that
    // none is missing after it. Accepted one by one, they would leave more gaps between them than a
    // receipt can list.
    const end = missedUpTo.get(device) ?? 0;
    if (seq <= end) {
      missedUpTo.set(device, seq - 1);
      return void receipts.recordAccepted(senderDid, deviceHex, seq, end);
    }

    const chat = chats.snapshot().find(({ did }) => did === senderDid);
    const last = chat?.messages.findLast(
      ({ order }) => order?.dev === deviceHex && order.seq < seq,
    );
    // A store that keeps texts for longer may deliver hundreds of old ones. With short pauses
    // between them, none is missing, and a receipt has no room for a range before each.
    const mayLack = last
      ? last.ts < Math.min(serverTimeNow() - STORED_MS, sentTime(message) - DAY_MS)
      : !chat?.hasMore;
    if (!mayLack) return;
    let next = 1;
    // A text that was sent again has a higher number than those that stand after it.
    for (const { order } of chat?.messages ?? []) {
      if (order?.dev === deviceHex && order.seq < seq) next = Math.max(next, order.seq + 1);
    }
    if (next >= seq) return;
    missedUpTo.set(device, seq - 1);
    void receipts.recordMissed(senderDid, deviceHex, [next, seq - 1]);
  };
}
