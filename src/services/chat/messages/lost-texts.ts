import type { MessageState } from '@/core/message-state';
import { serverTimeNow } from '@/core/server-clock';
import { trace } from '@/diagnostics/app-log';
import { logFailure } from '@/lib/errors';
import { createGrowingRests } from '@/lib/growing-rests';
import type {
  ChatMessage,
  Conversation,
  MessageOrder,
  MessageRowId,
} from '@/services/chat/chat-records';
import { conversationById, messageById } from './in-memory';
import { sourceTextOf } from './message-ids';
import { createMessageChanges, type MessageChangePorts } from './message-update';
import type { createTextDelivery } from './text-delivery';

/**
 * A text without any receipt is looked for between these ages. Before, its receipt may be on its way.
 */
const LOOKED_FOR_MS = { from: 10_000, to: 24 * 3_600_000 };
/**
 * If the app was closed for days, a text that was never looked for still is, up to this age. Texts
 * in groups aren't, because others may have written thousands of messages since.
 */
const LOOKED_FOR_LATE_MS = 14 * 24 * 3_600_000;
/**
 * The shortest and the longest pause before the same text is looked for and sent again once more. A
 * relay that loses texts may lose the repeated ones, too, until it is repaired. But a server that
 * denies to have a text must not make this phone send it all the time.
 */
const FIRST_REST_MS = 10_000;
const LONGEST_REST_MS = 24 * 3_600_000;

/**
 * Returns those of this device's texts that a relay has accepted and lost. Fails if the store that
 * should have the texts doesn't answer.
 */
export type LostTextFinder = (
  conversation: Conversation,
  texts: readonly MessageOrder[],
) => Promise<readonly MessageOrder[]>;

type OrderedText = ChatMessage & { order: MessageOrder };

interface LostTextPorts extends MessageChangePorts {
  /** Null while the relay service isn't running. */
  finder(): LostTextFinder | null;
  publish: ReturnType<typeof createTextDelivery>['publish'];
  /** Loads everything back to `until` into memory. */
  loadOlderMessages(conversationId: string, until: MessageRowId): Promise<void>;
}

/** Sends texts again that a relay has accepted and lost. */
export function createLostTexts(state: MessageState, ports: LostTextPorts) {
  const changeMessage = createMessageChanges(state, ports);
  /** Texts that were looked for. "asked": their store hasn't answered yet. */
  const fates = new Map<MessageRowId, 'asked' | 'stored'>();
  const repeated = createGrowingRests<MessageRowId>(FIRST_REST_MS, LONGEST_REST_MS);

  /**
   * Sends a lost text once more, unless that was done only just now. It keeps its number and its
   * place, so that nobody sees it twice if it has arrived after all.
   */
  async function sendAgain(conversation: Conversation, message: ChatMessage): Promise<void> {
    const { id } = message;
    if (repeated.restLeftMs(id) === 0) {
      trace('tx.lost', { id, conv: conversation.id.slice(0, 8) });
      const text = conversation.kind === 'privacy' ? sourceTextOf(message) : message.text;
      await ports.publish({ conversation, id, text });
      repeated.beginRest(id);
    }
    // A server may drop the text each time, for example because the receiver has blocked the user.
    // So after the first day, a text is sent again only once.
    const isLate = message.ts < serverTimeNow() - LOOKED_FOR_MS.to;
    // Earlier receipts don't count, because the text hadn't arrived.
    changeMessage(conversation.id, id, (sent) => ({
      ...sent,
      covered: undefined,
      ...(isLate && { lookedFor: true }),
    }));
  }

  /** Sends those of the texts again that their store lacks. */
  async function repair(conversation: Conversation, texts: readonly OrderedText[]): Promise<void> {
    const owner = state.ownerDid;
    const find = ports.finder();
    if (!find) throw new Error('the relay service is not running');
    const orders = texts.map(({ order }) => order);
    const lost = new Set(await find(conversation, orders));
    for (const { id, order } of texts) {
      const isStored = !lost.has(order);
      if (isStored) fates.set(id, 'stored');
      if (owner !== state.ownerDid) continue;
      if (isStored) {
        if (!conversation.groupId) changeMessage(conversation.id, id, asLookedFor);
        continue;
      }
      // The message as it is now, unless it was deleted.
      const current = () => messageById(conversationById(state, conversation.id), id);
      // Texts are only sent from memory, which holds the newest ones.
      if (!current()) await ports.loadOlderMessages(conversation.id, id);
      const message = current();
      const repeat = message && sendAgain(conversation, message);
      await repeat?.catch(logFailure('[chat] lost text not sent again:'));
    }
  }

  return {
    /** Whether the text's store is known to have it. Only texts with an `order` can be lost. */
    isStored: ({ id, order }: ChatMessage): boolean => !order || fates.get(id) === 'stored',

    /**
     * Looks for a conversation's texts that may be lost, and sends those again that are. Fails if
     * the store doesn't answer.
     */
    async repairLost(conversation: Conversation): Promise<void> {
      // A new receipt for a text that was sent again means that it has probably arrived. So its tick
      // doesn't wait for the end of the pause.
      const texts = doubtfulIn(conversation).filter(
        ({ id, covered }) => !fates.has(id) && (covered || repeated.restLeftMs(id) === 0),
      );
      if (texts.length === 0) return;
      for (const { id } of texts) fates.set(id, 'asked');
      try {
        await repair(conversation, texts);
      } finally {
        for (const { id } of texts) if (fates.get(id) === 'asked') fates.delete(id);
      }
    },
  };
}

/**
 * Returns the own texts that may be lost: those that a receipt only covers, and recent ones that
 * nobody has confirmed, although a later message was, or for some time. The latter only if another
 * message of the same device has arrived: it shows whether the store lets a device see its own.
 */
function doubtfulIn({ groupId, messages }: Conversation): OrderedText[] {
  const now = serverTimeNow();
  const newestOf = new Map(
    messages.flatMap((each, index) =>
      isConfirmed(each) ? [[each.order?.dev, index] as const] : [],
    ),
  );
  return messages.filter((message, index): message is OrderedText => {
    if (message.status !== 'sent' || !message.order) return false;
    const newest = newestOf.get(message.order.dev);
    const longest = groupId || message.lookedFor ? LOOKED_FOR_MS.to : LOOKED_FOR_LATE_MS;
    return (
      message.covered !== undefined ||
      (newest !== undefined &&
        message.ts > now - longest &&
        (index < newest || message.ts < now - LOOKED_FOR_MS.from))
    );
  });
}

/** Notes that the store has this text, unless a receipt has come for it. */
const asLookedFor = (message: ChatMessage): ChatMessage | null =>
  message.lookedFor || message.covered || message.status !== 'sent'
    ? null
    : { ...message, lookedFor: true };

/** Whether a receipt shows that this own message has certainly arrived. */
export const isConfirmed = ({ status }: ChatMessage): boolean =>
  status === 'delivered' || status === 'read';
