import type { MessageState } from '@/core/message-state';
import { serverTimeNow } from '@/core/server-clock';
import { trace } from '@/diagnostics/app-log';
import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { createFreshRuns } from '@/lib/fresh-runs';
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
import { type createLostTexts, isConfirmed } from './lost-texts';
import { canonicalIdOf } from './message-ids';
import { changeStoredInTurn, ownBefore } from './older-messages';
import { highestByDevice } from './receipt-exclusions';

const TRACED_IDS = 20;
/**
 * Texts that aren't in memory are looked for up to this age. Older ones count as arrived once a
 * receipt covers them, because the first receipt in a group may cover thousands.
 */
const OLDEST_LOOKED_FOR_MS = 14 * 24 * 3_600_000;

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
   * messages get with that answer. A receipt is applied again, and kept again, with each message
   * that it names. In lists, it would then be there twice as often each time.
   */
  const early = new Map<MessageRowId, Set<AppliedReceipt>>();
  const runAfresh = createFreshRuns<void>();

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
    if (before) await lostTexts.repairLost(before).catch(logUnknown);
    const after = conversationById(state, id);
    if (after) moveOn(after, arrivedIn(after.messages));
  }

  const arrivedIn = (messages: readonly ChatMessage[]): ChatMessage[] =>
    messages.filter((each) => each.covered && lostTexts.isStored(each)).map(asArrived);

  /** Does what `review` does, for texts that aren't in memory. */
  const reviewOlder = (id: string): Promise<void> =>
    runAfresh(id, () => reviewPages(id)).catch(logUnknown);

  async function reviewPages(id: string): Promise<void> {
    const owner = state.ownerDid;
    const conversation = conversationById(state, id);
    if (!owner || !conversation?.hasMore) return;
    let confirmed: readonly ChatMessage[] | undefined;
    let [next] = conversation.messages;
    while (next && isLookedFor(next) && owner === state.ownerDid) {
      const before = next;
      const read = () => ownBefore(owner, id, before, 'sent');
      const older = await read();
      if (older.length === 0) return;
      confirmed ??= await confirmedIn(owner, conversation);
      await lostTexts.repairLost({ ...conversation, messages: [...older, ...confirmed] });
      if (!older.some(({ covered }) => covered)) return;
      // The messages are read again, because they may have changed meanwhile.
      await changeStoredInTurn(async () => moveOn(conversation, arrivedIn(await read())));
      [next] = older;
    }
  }

  /**
   * Applies a receipt to messages that aren't in memory, page by page, until a page has nothing to
   * change.
   */
  async function applyToOlder(conversation: Conversation, receipt: AppliedReceipt): Promise<void> {
    const owner = state.ownerDid;
    for (const status of ['sent', 'delivered'] as const) {
      let [next] = status === receipt.status ? [] : conversation.messages;
      while (next && owner && owner === state.ownerDid) {
        const messages = await ownBefore(owner, conversation.id, next, status);
        const changed = acknowledgedIn({ ...conversation, messages }, receipt).map((each) =>
          isLookedFor(each) ? each : asArrived(each),
        );
        if (changed.length === 0) break;
        moveOn(conversation, changed);
        [next] = messages;
      }
    }
  }

  function apply(conversation: Conversation | undefined, receipt: AppliedReceipt): void {
    if (!conversation || receipt.marks.length === 0) return;
    const { id } = conversation;
    for (const unconfirmed of namedUnconfirmed(conversation, receipt)) {
      early.set(unconfirmed, (early.get(unconfirmed) ?? new Set()).add(receipt));
    }
    const changed = acknowledgedIn(conversation, receipt);
    const ids = changed.map((message) => message.id);
    moveOn(conversation, changed);
    traceReceipt(id, receipt, ids);
    void review(id);

    if (!conversation.hasMore) return;
    changeStoredInTurn(() => applyToOlder(conversation, receipt))
      .then(() => reviewOlder(id))
      .catch(logFailure('[chat] 更早的消息没能更新回执:'));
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
      for (const { id } of state.conversations) {
        void review(id);
        void reviewOlder(id);
      }
    },
  };
}

const isLookedFor = ({ ts }: ChatMessage): boolean => ts > serverTimeNow() - OLDEST_LOOKED_FOR_MS;

const logUnknown = logFailure('[chat] not known yet whether texts have arrived:');

/**
 * Own messages that have certainly arrived, also some that aren't in memory. They show whether a
 * store lets this device see its own messages.
 */
async function confirmedIn(owner: Did, { id, messages }: Conversation): Promise<ChatMessage[]> {
  const [first] = messages;
  const read = first ? await ownBefore(owner, id, first, 'read') : [];
  const delivered = first ? await ownBefore(owner, id, first, 'delivered') : [];
  return [...read, ...delivered, ...messages.filter(isConfirmed)];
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
