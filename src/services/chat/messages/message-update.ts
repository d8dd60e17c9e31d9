import type { MessageState } from '@/core/message-state';
import { logFailure } from '@/lib/errors';
import type { ChatMessage, Conversation, MessageRowId } from '@/services/chat/chat-records';
import { conversationById, messageById, replaceMessage } from './in-memory';
import { changeStoredInTurn, findStored } from './older-messages';

/** Returns the changed message, or null to leave it as it is. */
type Change = (message: ChatMessage, conversation: Conversation) => ChatMessage | null;

export interface MessageChangePorts {
  writeMessage(conversationId: string, message: ChatMessage): void;
}

/** Changes a message at once if it is in memory, and otherwise in the database only. */
export function createMessageChanges(state: MessageState, { writeMessage }: MessageChangePorts) {
  /**
   * Changes a message in memory and writes it. Returns whether it changed, or null if it isn't in
   * memory.
   */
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
    const message = await findStored(state.ownerDid, conversationId, id);
    const conversation = conversationById(state, conversationId);
    if (!conversation || !message) return;
    // The message may be in memory by now, if the user has scrolled back to it.
    if (changeLoaded(conversationId, message.id, change) !== null) return;
    const changed = change(message, conversation);
    if (changed) writeMessage(conversationId, changed);
  }

  /** Returns true only if the message is in memory and has changed. */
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
