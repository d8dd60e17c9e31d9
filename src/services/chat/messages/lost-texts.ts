import type { MessageState } from '@/core/message-state';
import { trace } from '@/diagnostics/app-log';
import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { createGrowingRests } from '@/lib/growing-rests';
import type {
  ChatMessage,
  Conversation,
  MessageOrder,
  MessageRowId,
} from '@/services/chat/chat-records';
import type { ReceiptMark } from '@/services/chat/codecs/payloads';
import { conversationById, messageById } from './in-memory';
import { sourceTextOf } from './message-ids';
import { createMessageChanges, type MessageChangePorts } from './message-update';
import { storedMessages } from './older-messages';
import type { MessageSender } from './text-delivery';

/**
 * The shortest and the longest pause between two searches for a text that is missing although it was
 * sent again.
 */
const FIRST_REST_MS = 10_000;
const LONGEST_REST_MS = 3_600_000;

/**
 * Returns those of this device's texts that a relay has accepted and lost. `arrived` names later
 * messages that have certainly come through. Fails if the store that should have the texts doesn't
 * answer.
 */
export type LostTextFinder = (
  conversation: Conversation,
  texts: readonly MessageOrder[],
  arrived: readonly ReceiptMark[],
) => Promise<readonly MessageOrder[]>;

interface LostTextPorts extends MessageChangePorts {
  /** Null while the relay service isn't running, as are the senders. */
  finder(): LostTextFinder | null;
  sender(): MessageSender | null;
  groupSender(isPrivacy: boolean): MessageSender | null;
}

/** Sends texts again that a relay has accepted and lost. */
export function createLostTexts(state: MessageState, ports: LostTextPorts) {
  const changeMessage = createMessageChanges(state, ports);
  const { stored = storedMessages } = ports;
  /**
   * Texts that are missing although they were sent again. Every receipt covers them, and searching
   * for one takes seconds and many requests, so they are looked for less and less often.
   */
  const missing = createGrowingRests<MessageRowId>(FIRST_REST_MS, LONGEST_REST_MS);

  /** The message as it is now. Undefined if it was deleted, or another identity has signed in. */
  async function currentOf(owner: Did | null, conversationId: string, id: MessageRowId) {
    if (!owner || owner !== state.ownerDid) return undefined;
    const shown = messageById(conversationById(state, conversationId), id);
    return shown ?? (await stored.find(owner, conversationId, id)) ?? undefined;
  }

  /**
   * Sends a lost text once more. It keeps its number and its place, so that nobody sees it twice if
   * it has arrived after all.
   */
  async function sendAgain(conversation: Conversation, message: ChatMessage): Promise<void> {
    const { id, order, sentAgain } = message;
    const { did, groupId, kind } = conversation;
    const send = groupId ? ports.groupSender(kind === 'privacy') : ports.sender();
    // A server could otherwise make this phone send the text for ever, by denying that it has it.
    if (sentAgain) return missing.beginRest(id);
    if (!send || !order) return;
    trace('tx.lost', { id, conv: conversation.id.slice(0, 8) });
    const text = kind === 'privacy' ? sourceTextOf(message) : message.text;
    await send(groupId ?? did, text, { order, keepOrder: async () => {} });
    changeMessage(conversation.id, id, (sent) => ({ ...sent, sentAgain: true }));
  }

  return {
    /** Sends those own messages again that a relay has lost, and returns their ids. */
    async repairLost(
      conversation: Conversation,
      messages: readonly ChatMessage[],
      arrived: readonly ReceiptMark[],
    ): Promise<ReadonlySet<MessageRowId>> {
      const owner = state.ownerDid;
      const find = ports.finder();
      if (!find) throw new Error('the relay service is not running');
      const resting = messages.filter(({ id }) => missing.restLeftMs(id) > 0);
      const others = messages.filter((message) => !resting.includes(message));
      const orders = others.flatMap(({ order }) => order ?? []);
      const found = new Set(await find(conversation, orders, arrived));
      const lost = others.filter(({ order }) => order && found.has(order));
      for (const { id } of lost) {
        const message = await currentOf(owner, conversation.id, id);
        const repair = message && sendAgain(conversation, message);
        await repair?.catch(logFailure('[chat] lost text not sent again:'));
      }
      return new Set([...resting, ...lost].map(({ id }) => id));
    },
  };
}
