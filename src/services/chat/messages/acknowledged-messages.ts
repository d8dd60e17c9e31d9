import { receivedMessageName } from '@/lib/received-values';
import type {
  ChatMessage,
  Conversation,
  MessageRowId,
  MessageStatus,
} from '@/services/chat/chat-records';
import type { ReceiptExclusions, ReceiptMark } from '@/services/chat/codecs/payloads';
import { anchorFromLocalId, canonicalIdOf, privacyReadReference } from './message-ids';
import { highestByDevice, isExcluded } from './receipt-exclusions';

// Finds out which of a conversation's messages a receipt concerns.

/** Receipts only move a message forward. A message whose status isn't listed here is left alone. */
const RANK: { [Status in MessageStatus]?: number } = { sending: 0, sent: 1, delivered: 2, read: 3 };

export interface AppliedReceipt {
  status: 'delivered' | 'read';
  marks: readonly ReceiptMark[];
  exclusions?: ReceiptExclusions | null;
  /** The messages that a receipt of a private group acknowledges. */
  references?: readonly string[];
}

/**
 * Finds own messages that the receipt names although the relay hasn't confirmed them yet. A message
 * with a lower number than the one in `marks` may still be on its way, so it only counts if the
 * receipt of a private group names it in `references`.
 */
export function namedUnconfirmed(
  { messages }: Conversation,
  { marks, references }: AppliedReceipt,
): readonly MessageRowId[] {
  const read = new Set(references);
  return messages.flatMap((message) => {
    const { fromMe, sentSeq, order } = message;
    if (!fromMe || sentSeq !== undefined || !order) return [];
    const named = marks
      // In private groups, `deviceHex` is a public signing key, and `order.dev` only the first half
      // of one.
      .filter(({ deviceHex }) => deviceHex.toLowerCase().startsWith(order.dev.toLowerCase()))
      .map(({ deviceHex, seq }) => ({
        id: receivedMessageName(`${deviceHex.toLowerCase()}:${order.seq}`),
        seq,
      }))
      .find(
        ({ id, seq }) =>
          id && (seq === order.seq || read.has(privacyReadReference({ ...message, id }) ?? '')),
      );
    return named?.id ?? [];
  });
}

/**
 * The own messages that the receipt marks as delivered or read, as they are after it. Those that it
 * names have certainly arrived, and those that an earlier one has named. It only covers the others,
 * because a later message has arrived, so that they only get `covered`.
 */
export function acknowledgedIn(
  conversation: Conversation,
  { status, marks, exclusions, references }: AppliedReceipt,
): ChatMessage[] {
  const watermarks = highestByDevice(marks);
  // Old direct messages have no record of the device that sent them, so the highest number that the
  // receipt acknowledges for any device counts for them.
  const anyDevice = conversation.groupId ? -1 : Math.max(...watermarks.values());
  const wanted = references && new Set(references);
  const ambiguous = wanted ? new Set() : ambiguousIdsIn(conversation);

  return conversation.messages.flatMap((message) => {
    const { sentSeq, sentDev } = message;
    if (!message.fromMe || sentSeq === undefined || !leadsOn(message.status, status)) return [];
    const device = sendingDeviceOf(conversation, message);
    const watermark = device ? (watermarks.get(device.toLowerCase()) ?? -1) : anyDevice;
    if (sentSeq > watermark || ambiguous.has(`${device}:${sentSeq}`)) return [];
    if (wanted && !wanted.has(privacyReadReference(message) ?? '')) return [];
    if (sentDev && isExcluded(exclusions?.get(sentDev.toLowerCase()) ?? [], sentSeq)) return [];
    const covered = message.covered === 'read' ? message.covered : status;
    const acknowledged = { ...message, covered, ...(device && { sentDev: device }) };
    const isNamed = wanted || sentSeq === watermark || message.status === 'delivered';
    return isNamed ? asArrived(acknowledged) : acknowledged;
  });
}

/** The own message after it has turned out that it has arrived. */
export const asArrived = (message: ChatMessage): ChatMessage =>
  message.covered ? { ...message, status: message.covered, covered: undefined } : message;

export function leadsOn(from: MessageStatus | undefined, to: MessageStatus | undefined): boolean {
  const [before, after] = [from && RANK[from], to && RANK[to]];
  return before !== undefined && after !== undefined && before < after;
}

/**
 * The device that sent an own message, or in a private group the signing key. Some messages were
 * stored with only the first half of the key, but their ids contain all of it.
 */
function sendingDeviceOf(
  { kind }: Conversation,
  { id, sentDev, sentSeq }: ChatMessage,
): string | undefined {
  if (kind !== 'privacy' || sentDev?.length !== 32) return sentDev;
  const anchor = anchorFromLocalId(canonicalIdOf(id));
  const isWhole = anchor?.seq === sentSeq && /^[0-9a-f]{64}$/i.test(anchor?.deviceHex ?? '');
  return isWhole && anchor?.deviceHex.startsWith(sentDev) ? anchor.deviceHex : sentDev;
}

/**
 * The ids that several own messages in a private group share. A receipt that names messages only by
 * author and number can't tell these apart.
 */
function ambiguousIdsIn({ kind, messages }: Conversation): ReadonlySet<unknown> {
  const shared = messages.filter(({ fromMe, id }) => fromMe && id.includes('~'));
  return new Set(kind === 'privacy' ? shared.map(({ id }) => canonicalIdOf(id)) : []);
}
