import type { MessageState } from '@/core/message-state';
import { serverTimeNow } from '@/core/server-clock';
import { trace } from '@/diagnostics/app-log';
import { logFailure } from '@/lib/errors';
import type {
  ChatMessage,
  Conversation,
  MessageOrder,
  MessageRowId,
} from '@/services/chat/chat-records';
import { conversationById, messageById } from './in-memory';
import { sourceTextOf } from './message-ids';
import { createMessageChanges, type MessageChangePorts } from './message-update';
import type { MessageSender } from './text-delivery';

/**
 * A text without any receipt is looked for between these ages. Before, its receipt may be on its way.
 */
const LOOKED_FOR_MS = { from: 10_000, to: 24 * 3_600_000 };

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
  /** Null while the relay service isn't running, as are the senders. */
  finder(): LostTextFinder | null;
  sender(): MessageSender | null;
  groupSender(isPrivacy: boolean): MessageSender | null;
}

/** Sends texts again that a relay has accepted and lost. */
export function createLostTexts(state: MessageState, ports: LostTextPorts) {
  const changeMessage = createMessageChanges(state, ports);
  /**
   * What is known about texts that were looked for. "asked": their store hasn't answered yet.
   * "missing": the store lacks the text although it was sent again. It isn't sent a third time,
   * because a server could otherwise make this phone send it for ever.
   */
  const fates = new Map<MessageRowId, 'asked' | 'stored' | 'missing'>();

  /**
   * Sends a lost text once more. It keeps its number and its place, so that nobody sees it twice if
   * it has arrived after all.
   */
  async function sendAgain(conversation: Conversation, message: ChatMessage): Promise<void> {
    const { id, order } = message;
    const { did, groupId, kind } = conversation;
    const send = groupId ? ports.groupSender(kind === 'privacy') : ports.sender();
    if (!send || !order) return;
    trace('tx.lost', { id, conv: conversation.id.slice(0, 8) });
    const text = kind === 'privacy' ? sourceTextOf(message) : message.text;
    await send(groupId ?? did, text, { order, keepOrder: async () => {} });
    // Earlier receipts don't count, because the text hadn't arrived.
    const change = { sentAgain: true, covered: undefined };
    changeMessage(conversation.id, id, (sent) => ({ ...sent, ...change }));
  }

  /** Sends those of the texts again that their store lacks. */
  async function repair(conversation: Conversation, texts: readonly OrderedText[]): Promise<void> {
    const owner = state.ownerDid;
    const find = ports.finder();
    if (!find) throw new Error('the relay service is not running');
    const orders = texts.map(({ order }) => order);
    const lost = new Set(await find(conversation, orders));
    for (const { id, order, sentAgain } of texts) {
      if (!lost.has(order)) fates.set(id, 'stored');
      else if (sentAgain) fates.set(id, 'missing');
      if (owner !== state.ownerDid || fates.get(id) !== 'asked') continue;
      // The message as it is now, unless it was deleted.
      const message = messageById(conversationById(state, conversation.id), id);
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
      const texts = doubtfulIn(conversation).filter(({ id }) => !fates.has(id));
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
 * nobody has confirmed, although a later message was, or for some time.
 */
function doubtfulIn({ messages }: Conversation): OrderedText[] {
  const now = serverTimeNow();
  const newest = messages.findLastIndex(isConfirmed);
  return messages.filter(
    (message, index): message is OrderedText =>
      message.status === 'sent' &&
      message.order !== undefined &&
      (message.covered !== undefined ||
        (message.ts > now - LOOKED_FOR_MS.to &&
          (index < newest || message.ts < now - LOOKED_FOR_MS.from))),
  );
}

/** Whether a receipt shows that this own message has certainly arrived. */
export const isConfirmed = ({ status }: ChatMessage): boolean =>
  status === 'delivered' || status === 'read';
