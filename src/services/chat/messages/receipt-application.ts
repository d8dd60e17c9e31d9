import type { MessageState } from '@/core/message-state';
import { serverTimeNow } from '@/core/server-clock';
import { trace } from '@/diagnostics/app-log';
import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { createKeyedQueue } from '@/lib/keyed-queue';
import { receivedMessageName } from '@/lib/received-values';
import type {
  ChatMessage,
  Conversation,
  MessageRowId,
  MessageStatus,
} from '@/services/chat/chat-records';
import type { ReceiptExclusions, ReceiptMark } from '@/services/chat/codecs/payloads';
import { noteReceiptState } from '@/services/relay/receipt-diagnostics';
import { conversationById, conversationOfGroup, conversationWith } from './in-memory';
import type { createLostTexts } from './lost-texts';
import { anchorFromLocalId, canonicalIdOf, privacyReadReference } from './message-ids';
import { changeStoredInTurn, type StoredMessages, storedMessages } from './older-messages';
import { highestByDevice, isExcluded } from './receipt-exclusions';

/** Receipts only move a message forward. A message whose status isn't listed here is left alone. */
const RANK: { [Status in MessageStatus]?: number } = { sending: 0, sent: 1, delivered: 2, read: 3 };

const TRACED_IDS = 20;

/** Private groups: texts that were sent before this time aren't looked for any more. */
const LOOKED_FOR_MS = 24 * 3_600_000;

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
 * The own messages that the receipt marks as delivered or read, with their new status. `named` have
 * certainly arrived: the receipt names them, or an earlier one did. The receipt only covers the
 * others, because a later message has arrived.
 */
function acknowledgedIn(
  conversation: Conversation,
  { status, marks, exclusions, references }: AppliedReceipt,
): { named: ChatMessage[]; covered: ChatMessage[] } {
  const watermarks = highestByDevice(marks);
  // Old direct messages have no record of the device that sent them, so the highest number that the
  // receipt acknowledges for any device counts for them.
  const anyDevice = conversation.groupId ? -1 : Math.max(...watermarks.values());
  const wanted = references && new Set(references);
  const ambiguous = wanted ? new Set() : ambiguousIdsIn(conversation);
  const named: ChatMessage[] = [];
  const covered: ChatMessage[] = [];

  for (const message of conversation.messages) {
    const { sentSeq, sentDev } = message;
    if (!message.fromMe || sentSeq === undefined || !leadsOn(message.status, status)) continue;
    const device = sendingDeviceOf(conversation, message);
    const watermark = device ? (watermarks.get(device.toLowerCase()) ?? -1) : anyDevice;
    if (sentSeq > watermark || ambiguous.has(`${device}:${sentSeq}`)) continue;
    if (wanted && !wanted.has(privacyReadReference(message) ?? '')) continue;
    if (sentDev && isExcluded(exclusions?.get(sentDev.toLowerCase()) ?? [], sentSeq)) continue;
    const isNamed = wanted || sentSeq === watermark || message.status === 'delivered';
    const acknowledged = { ...message, status, ...(device && { sentDev: device }) };
    (isNamed ? named : covered).push(acknowledged);
  }
  return { named, covered };
}

function passedOverIn(
  { messages }: Conversation,
  { marks, references }: AppliedReceipt,
): readonly ChatMessage[] {
  if (!references) return [];
  const read = new Set(references);
  const newest = Math.max(...marks.map(({ seq }) => seq));
  const since = serverTimeNow() - LOOKED_FOR_MS;
  return messages.filter(
    (message) =>
      message.status === 'sent' &&
      message.ts > since &&
      (message.sentSeq ?? newest) < newest &&
      !read.has(privacyReadReference(message) ?? ''),
  );
}

function leadsOn(from: MessageStatus | undefined, to: MessageStatus | undefined): boolean {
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
