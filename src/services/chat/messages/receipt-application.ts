import type { MessageState } from '@/core/message-state';
import { trace } from '@/diagnostics/app-log';
import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import type { ChatMessage, Conversation, MessageRowId } from '@/services/chat/chat-records';
import type { ReceiptExclusions, ReceiptMark } from '@/services/chat/codecs/payloads';
import { noteReceiptState } from '@/services/relay/receipt-diagnostics';
import {
  type AppliedReceipt,
  acknowledgedIn,
  asArrived,
  leadsOn,
  namedUnconfirmed,
} from './acknowledged-messages';
import { conversationById, conversationOfGroup, conversationWith } from './in-memory';
import type { createLostTexts } from './lost-texts';
import { canonicalIdOf } from './message-ids';
import { changeStoredInTurn, pageBefore } from './older-messages';
import { highestByDevice } from './receipt-exclusions';

const TRACED_IDS = 20;

interface ReceiptApplicationPorts {
  /** Writes several messages at once, because one receipt may concern hundreds. */
  writeMessages(conversationId: string, messages: readonly ChatMessage[]): void;
  lostTexts: ReturnType<typeof createLostTexts>;
}

/**
 * Moves own messages on to "delivered" and "read". A receipt that arrives before the relay's answer
 * to its message is kept until then, because the peer doesn't send it again.
 *
 * A receipt names the last message that has arrived, and covers those before it. A relay may have
 * lost one of these, so they are only moved on if the store has them:
 *
 *     named by the receipt, or delivered before ── moved on at once
 *     only covered ── noted ──> the store has it ── moved on
 *                         └──> the store lacks it ─ sent again, moved on by a later receipt
 */
export function createReceiptApplication(
  state: MessageState,
  { writeMessages, lostTexts }: ReceiptApplicationPorts,
) {
  /**
   * Receipts that came before the relay's answer to the message. The keys are the ids that the
   * messages get with that answer.
   */
  const early = new Map<MessageRowId, AppliedReceipt[]>();

  function moveOn({ id, groupId }: Conversation, messages: readonly ChatMessage[]): void {
    if (messages.length === 0) return;
    const changed = new Map(messages.map((message) => [message.id, message]));
    state.receive(id, (current) => ({
      ...current,
      messages: current.messages.map((message) => {
        const next = changed.get(message.id);
        if (!next || leadsOn(next.status, message.status)) return message;
        const { status, covered, sentDev } = next;
        return { ...message, status, covered, sentDev };
      }),
    }));
    for (const { id, sentDev, sentSeq, status = '' } of groupId ? [] : messages) {
      if (status !== 'sent') noteReceiptState(id, sentDev, sentSeq, status);
    }
    writeMessages(id, messages);
  }

  /**
   * Finds out which of a conversation's own texts have arrived. Those that a receipt covers are
   * moved on, and lost ones sent again.
   */
  async function review(id: string): Promise<void> {
    const before = conversationById(state, id);
    const log = logFailure('[chat] not known yet whether texts have arrived:');
    if (before) await lostTexts.repairLost(before).catch(log);
    const after = conversationById(state, id);
    const arrived = after?.messages.filter((each) => each.covered && lostTexts.isStored(each));
    if (after && arrived) moveOn(after, arrived.map(asArrived));
  }

  /**
   * Applies a receipt to messages that aren't in memory, page by page, until a page has nothing to
   * change. None of them is looked for: that has happened while they were in memory.
   */
  async function applyToOlder(conversation: Conversation, receipt: AppliedReceipt): Promise<void> {
    const { id } = conversation;
    const owner = state.ownerDid;
    let { hasMore, messages } = conversation;
    while (hasMore && messages[0] && owner && owner === state.ownerDid) {
      ({ hasMore, messages } = await pageBefore(owner, id, messages[0]));
      const changed = acknowledgedIn({ ...conversation, messages }, receipt).map(asArrived);
      if (changed.length === 0) return;
      moveOn(conversation, changed);
    }
  }

  function apply(conversation: Conversation | undefined, receipt: AppliedReceipt): void {
    if (!conversation || receipt.marks.length === 0) return;
    const { id } = conversation;
    for (const unconfirmed of namedUnconfirmed(conversation, receipt)) {
      early.set(unconfirmed, [...(early.get(unconfirmed) ?? []), receipt]);
    }
    const changed = acknowledgedIn(conversation, receipt);
    const ids = changed.map((message) => message.id);
    moveOn(conversation, changed);
    traceReceipt(id, receipt, ids);
    void review(id);

    const oldest = conversation.messages.find(({ sentSeq }) => sentSeq !== undefined);
    if (!conversation.hasMore || !oldest || !ids.includes(oldest.id)) return;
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

    /**
     * Looks for texts that a relay has lost. To be called after all new messages were fetched,
     * because their receipts answer most questions.
     */
    reviewSentTexts(): void {
      for (const { id } of state.conversations) void review(id);
    },
  };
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
