import type { MessageState } from '@/core/message-state';
import { trace } from '@/diagnostics/app-log';
import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { createKeyedQueue } from '@/lib/keyed-queue';
import type { ChatMessage, Conversation, MessageRowId } from '@/services/chat/chat-records';
import type { ReceiptExclusions, ReceiptMark } from '@/services/chat/codecs/payloads';
import { noteReceiptState } from '@/services/relay/receipt-diagnostics';
import {
  type AppliedReceipt,
  acknowledgedIn,
  leadsOn,
  namedUnconfirmed,
  passedOverIn,
} from './acknowledged-messages';
import { conversationById, conversationOfGroup, conversationWith } from './in-memory';
import type { createLostTexts } from './lost-texts';
import { canonicalIdOf } from './message-ids';
import { changeStoredInTurn, type StoredMessages, storedMessages } from './older-messages';
import { highestByDevice } from './receipt-exclusions';

const TRACED_IDS = 20;

interface ReceiptApplicationPorts {
  /** Writes several messages at once, because one receipt may concern hundreds. */
  writeMessages(conversationId: string, messages: readonly ChatMessage[]): void;
  /** Fails if it can't be found out whether messages were lost. */
  repairLost: ReturnType<typeof createLostTexts>['repairLost'];
  stored?: StoredMessages;
}

/** Some of a conversation's messages, either those in memory or a page from the database. */
interface Page {
  /** Undefined if the conversation was deleted, or another identity has signed in. */
  read(): Promise<Conversation | undefined>;
  /** Runs a task that changes the messages, while no other task can. */
  inTurn(task: () => Promise<void>): Promise<void>;
}

/**
 * Moves own messages on to "delivered" and "read". A receipt that arrives before the relay's answer
 * to its message is kept until then, because the peer doesn't send it again.
 *
 * A receipt names the last message that has arrived, and covers those before it. A relay may have
 * lost one of these, so they are only moved on if the store has them:
 *
 *     named by the receipt, or delivered before ── moved on at once
 *     only covered ──> the store has it ────────── moved on
 *                 └──> the store lacks it ──────── sent again, moved on by a later receipt
 */
export function createReceiptApplication(
  state: MessageState,
  { writeMessages, repairLost, stored = storedMessages }: ReceiptApplicationPorts,
) {
  /**
   * Receipts that came before the relay's answer to the message. The keys are the ids that the
   * messages get with that answer.
   */
  const early = new Map<MessageRowId, AppliedReceipt[]>();
  const perChat = createKeyedQueue();
  /** Messages in private groups that receipts have passed over, and that were looked for. */
  const lookedFor = new Set<MessageRowId>();

  function moveOn({ id, groupId }: Conversation, messages: readonly ChatMessage[]): void {
    if (messages.length === 0) return;
    const changed = new Map(messages.map((message) => [message.id, message]));
    state.receive(id, (current) => ({
      ...current,
      messages: current.messages.map((message) => {
        const { status, sentDev } = changed.get(message.id) ?? message;
        return leadsOn(message.status, status) ? { ...message, status, sentDev } : message;
      }),
    }));
    for (const { id, sentDev, sentSeq, status = '' } of groupId ? [] : messages) {
      noteReceiptState(id, sentDev, sentSeq, status);
    }
    writeMessages(id, messages);
  }

  /**
   * Applies a receipt to the messages that it only covers, as soon as it is known which of them
   * have arrived.
   */
  async function applyToCovered({ read, inTurn }: Page, receipt: AppliedReceipt): Promise<void> {
    const before = await read();
    if (!before) return;
    const { covered } = acknowledgedIn(before, receipt);
    const lost = covered.length > 0 ? await repairLost(before, covered, receipt.marks) : new Set();
    const arrived = new Set(covered.map(({ id }) => id).filter((id) => !lost.has(id)));
    await inTurn(async () => {
      const page = await read();
      if (!page) return;
      // An earlier receipt may have covered the same messages. Then they count as named by now.
      const { named, covered: others } = acknowledgedIn(page, receipt);
      moveOn(page, [...named, ...others.filter(({ id }) => arrived.has(id))]);
    });
  }

  /** Applies a receipt to some messages. Returns the ids of those that it acknowledges. */
  function applyTo(shown: Conversation, page: Page, receipt: AppliedReceipt): MessageRowId[] {
    const { named, covered } = acknowledgedIn(shown, receipt);
    moveOn(shown, named);
    if (covered.length > 0) {
      perChat(shown.id, () => applyToCovered(page, receipt)).catch(
        logFailure('[chat] receipt not applied to all messages:'),
      );
    }
    return [...named, ...covered].map(({ id }) => id);
  }

  /**
   * A receipt of a private group names every message that was read. An earlier one that it passes
   * over may be lost, so it is looked for once.
   */
  function lookForPassedOver(conversation: Conversation, receipt: AppliedReceipt): void {
    const passedOver = passedOverIn(conversation, receipt).filter(({ id }) => !lookedFor.has(id));
    if (passedOver.length === 0) return;
    for (const { id } of passedOver) lookedFor.add(id);
    perChat(conversation.id, () => repairLost(conversation, passedOver, receipt.marks)).catch(
      logFailure('[chat] lost messages not looked for:'),
    );
  }

  /**
   * Applies a receipt to messages that aren't in memory, page by page, until a page has nothing to
   * change.
   */
  async function applyToOlder(conversation: Conversation, receipt: AppliedReceipt): Promise<void> {
    const { id } = conversation;
    const owner = state.ownerDid;
    let { hasMore, messages } = conversation;
    while (hasMore && messages[0] && owner && owner === state.ownerDid) {
      const [next] = messages;
      const read = async () => ({ ...conversation, ...(await stored.before(owner, id, next)) });
      const page = await read();
      const inTurn = changeStoredInTurn<void>;
      if (applyTo(page, { read, inTurn }, receipt).length === 0) return;
      ({ hasMore, messages } = page);
    }
  }

  function apply(conversation: Conversation | undefined, receipt: AppliedReceipt): void {
    if (!conversation || receipt.marks.length === 0) return;
    const { id } = conversation;
    for (const unconfirmed of namedUnconfirmed(conversation, receipt)) {
      early.set(unconfirmed, [...(early.get(unconfirmed) ?? []), receipt]);
    }
    const owner = state.ownerDid;
    const read = async () => (owner === state.ownerDid ? conversationById(state, id) : undefined);
    const ids = applyTo(conversation, { read, inTurn: (task) => task() }, receipt);
    traceReceipt(id, receipt, ids);
    lookForPassedOver(conversation, receipt);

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
