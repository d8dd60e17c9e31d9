import type { MessageCommands } from '@/core/message-commands';
import type { MessageState } from '@/core/message-state';
import type { ChatMessage, Conversation } from '@/services/chat/chat-records';
import { listTextsSetAside } from '@/services/chat/tables/set-aside-texts';
import type { AccountDb } from '@/state/db/create-account-db';
import { conversationById, messageById } from './in-memory';
import { type ReceivedMessagePorts, receiveMessage } from './message-arrival';

interface TextsSetAsidePorts extends ReceivedMessagePorts {
  /** The identity's database, or null while it can't be written. */
  persistable(): AccountDb | null;
}

type Commands = Pick<MessageCommands, 'textsSetAside' | 'returnTexts'>;

/**
 * Finds the received texts that were taken out of a group's chat because the group's store didn't
 * seem to have accepted them from their senders, and puts them back.
 */
export function createTextsSetAside(
  state: MessageState,
  { persistable, ...receiving }: TextsSetAsidePorts,
): Commands {
  async function textsSetAside(conversationId: string): Promise<ChatMessage[]> {
    const db = persistable();
    const texts = db ? await listTextsSetAside(db, conversationId) : [];
    return persistable() === db ? texts : [];
  }

  return {
    textsSetAside,

    async returnTexts(conversationId, ids) {
      // These texts were taken out of the chat because the server seemed to have refused them. They
      // are read from the database again, because the user may have deleted the chat since the
      // caller read them.
      for (const text of await textsSetAside(conversationId)) {
        const conversation = conversationById(state, conversationId);
        if (!conversation || !ids.includes(text.id) || messageById(conversation, text.id)) continue;
        state.replace(conversationId, (current) => withoutNews(current, text));
        receiveMessage(state, receiving, conversationId, text, { countUnread: false });
      }
    },
  };
}

/**
 * If a chat has no unread messages, moves its read position past an old text that is put back into
 * it. Own texts don't move it: they are never unread, and with a fast clock their time would mark
 * later messages as read.
 */
const withoutNews = (conversation: Conversation, { ts, fromMe }: ChatMessage): Conversation =>
  conversation.unread > 0 || fromMe
    ? conversation
    : { ...conversation, lastReadTs: Math.max(conversation.lastReadTs ?? 0, ts) };
