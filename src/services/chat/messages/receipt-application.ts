import type { MessageState } from '@/core/message-state';
import { trace } from '@/diagnostics/app-log';
import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import type {
  ChatMessage,
  Conversation,
  MessageRowId,
  MessageStatus,
} from '@/services/chat/chat-records';
import type { ReceiptExclusions, ReceiptMark } from '@/services/chat/codecs/payloads';
import { noteReceiptState } from '@/services/relay/receipt-diagnostics';
import {
  conversationById,
  conversationOfGroup,
  conversationWith,
  messageById,
  replaceMessage,
} from './in-memory';
import { anchorFromLocalId, canonicalIdOf, privacyReadReference } from './message-ids';
import { highestByDevice, isExcluded } from './receipt-exclusions';
import { changeStoredInTurn, type StoredMessages, storedMessages } from './stored-messages';

/** Receipts only move a message forward. A message whose status isn't listed here is left alone. */
const RANK: { [Status in MessageStatus]?: number } = { sending: 0, sent: 1, delivered: 2, read: 3 };

const TRACED_IDS = 20;

interface AppliedReceipt {
  status: 'delivered' | 'read';
  marks: readonly ReceiptMark[];
  exclusions?: ReceiptExclusions | null;
  /** The messages that a receipt of a private group acknowledges. */
  references?: readonly string[];
}

interface ReceiptApplicationPorts {
  /** Writes several messages at once, because one receipt may concern hundreds. */
  writeMessages(conversationId: string, messages: readonly ChatMessage[]): void;
  stored?: StoredMessages;
}

/**
 * Moves own messages on to "delivered" and "read". A receipt that arrives before the relay's answer
 * to its message is kept until then, because the peer doesn't send it again.
 */
export function createReceiptApplication(
  state: MessageState,
  { writeMessages, stored = storedMessages }: ReceiptApplicationPorts,
) {
  /**
   * Receipts that came before the relay's answer to the message. The keys are the ids that the
   * messages get with that answer.
   */
  const early = new Map<MessageRowId, AppliedReceipt[]>();

  /**
   * Applies a receipt to messages that aren't in memory, page by page, until a page has nothing to
   * change.
   */
  async function applyToOlder(conversation: Conversation, receipt: AppliedReceipt): Promise<void> {
    const { id } = conversation;
    const owner = state.ownerDid;
    let { hasMore, messages } = conversation;
    while (hasMore && messages[0] && owner && owner === state.ownerDid) {
      ({ hasMore, messages } = await stored.before(owner, id, messages[0]));
      const changed = acknowledgedIn({ ...conversation, messages }, receipt);
      if (changed.length === 0) return;
      for (const message of changed) {
        if (messageById(conversationById(state, id), message.id)) {
          replaceMessage(state, id, message.id, message);
        }
      }
      writeMessages(id, changed);
    }
  }

  function apply(conversation: Conversation | undefined, receipt: AppliedReceipt): void {
    if (!conversation || receipt.marks.length === 0) return;
    const { id, groupId } = conversation;
    for (const unconfirmed of namedUnconfirmed(conversation, receipt)) {
      early.set(unconfirmed, [...(early.get(unconfirmed) ?? []), receipt]);
    }
    const changed = new Map(
      acknowledgedIn(conversation, receipt).map((entry) => [entry.id, entry]),
    );
    if (changed.size > 0) {
      state.receive(id, (current) => ({
        ...current,
        messages: current.messages.map((message) => changed.get(message.id) ?? message),
      }));
    }
    for (const message of changed.values()) {
      if (!groupId) noteReceiptState(message.id, message.sentDev, message.sentSeq, receipt.status);
    }
    if (changed.size > 0) writeMessages(id, [...changed.values()]);
    traceReceipt(id, receipt, [...changed.keys()]);

    const oldest = conversation.messages.find(({ sentSeq }) => sentSeq !== undefined);
    if (!conversation.hasMore || !oldest || !changed.has(oldest.id)) return;
    changeStoredInTurn(() => applyToOlder(conversation, receipt)).catch(
      logFailure('[chat] 更早的消息没能更新回执:'),
    );
  }

  return {
    markSentDelivered(
      peer: Did,
      marks: readonly ReceiptMark[],
      exclusions?: ReceiptExclusions | null,
    ): void {
      apply(conversationWith(state, peer), { status: 'delivered', marks, exclusions });
    },

    markSentRead(
      peer: Did,
      marks: readonly ReceiptMark[],
      exclusions?: ReceiptExclusions | null,
    ): void {
      apply(conversationWith(state, peer), { status: 'read', marks, exclusions });
    },

    markGroupSentRead(
      groupId: string,
      marks: readonly ReceiptMark[],
      references?: readonly string[],
    ): void {
      apply(conversationOfGroup(state, groupId), { status: 'read', marks, references });
    },

    /**
     * Applies the receipts that came before an own message got its final id. To be called when it
     * gets that id.
     */
    applyEarlyReceipts(conversationId: string, id: MessageRowId): void {
      const receipts = early.get(canonicalIdOf(id)) ?? [];
      early.delete(canonicalIdOf(id));
      for (const receipt of receipts) apply(conversationById(state, conversationId), receipt);
    },
  };
}

/**
 * Finds own messages that the receipt names although the relay hasn't confirmed them yet. A message
 * with a lower number than the one in `marks` may still be on its way, so it only counts if the
 * receipt of a private group names it in `references`.
 */
function namedUnconfirmed(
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
      .map(({ deviceHex, seq }) => ({ id: `${deviceHex.toLowerCase()}:${order.seq}`, seq }))
      .find(
        ({ id, seq }) =>
          seq === order.seq || read.has(privacyReadReference({ ...message, id }) ?? ''),
      );
    return named ? [named.id] : [];
  });
}

/** The own messages that the receipt marks as delivered or read, with their new status. */
function acknowledgedIn(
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
    return { ...message, status, ...(device && { sentDev: device }) };
  });
}

function leadsOn(from: MessageStatus | undefined, to: MessageStatus): boolean {
  const [before, after] = [from && RANK[from], RANK[to]];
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

function traceReceipt(
  conversationId: string,
  { status, marks }: AppliedReceipt,
  ids: readonly string[],
): void {
  trace('tx.receipt', {
    conv: conversationId.slice(0, 8),
    kind: status,
    marks: [...highestByDevice(marks)].map(([dev, seq]) => `${dev.slice(0, 8)}:${seq}`).join(','),
    n: ids.length,
    ids: ids.slice(0, TRACED_IDS).join(','),
  });
}
