import type { MessageState } from '@/core/message-state';
import { logFailure } from '@/lib/errors';
import type { ChatMessage, Conversation, MessageRowId } from '@/services/chat/chat-records';
import { conversationById, messageById, replaceMessage } from './in-memory';
import { changeStoredInTurn, type StoredMessages, storedMessages } from './stored-messages';

/** The message as it is to be; null leaves it alone. */
type Change = (message: ChatMessage, conversation: Conversation) => ChatMessage | null;

export interface MessageChangePorts {
  writeMessage(conversationId: string, message: ChatMessage): void;
  /** For messages that aren't in memory. */
  stored?: StoredMessages;
}

/** Changes a message at once where it is in memory, and otherwise in the database alone. */
export function createMessageChanges(
  state: MessageState,
  { writeMessage, stored = storedMessages }: MessageChangePorts,
) {
  /** Whether it changed; null when the message isn't in memory. */
  function changeLoaded(conversationId: string, id: MessageRowId, change: Change): boolean | null {
    const conversation = conversationById(state, conversationId);
    const message = messageById(conversation, id);
    if (!conversation || !message) return null;
    const changed = change(message, conversation);
    if (changed) {
      replaceMessage(state, conversationId, id, changed);
      writeMessage(conversationId, changed);
    }
    return changed !== null;
  }

  async function changeStored(conversationId: string, id: MessageRowId, change: Change) {
    const owner = state.ownerDid;
    const message = owner && (await stored.find(owner, conversationId, id));
    const conversation = conversationById(state, conversationId);
    // Somebody may have scrolled back to it meanwhile.
    if (!conversation || !message || changeLoaded(conversationId, id, change) !== null) return;
    const changed = change(message, conversation);
    if (changed) writeMessage(conversationId, changed);
  }

  /** Whether the message changed on screen. */
  return function changeMessage(conversationId: string, id: MessageRowId, change: Change): boolean {
    const isChanged = changeLoaded(conversationId, id, change);
    if (isChanged === null && conversationById(state, conversationId)?.hasMore) {
      changeStoredInTurn(() => changeStored(conversationId, id, change)).catch(
        logFailure('[chat] 更早的消息没能改动:'),
      );
    }
    return isChanged ?? false;
  };
}
