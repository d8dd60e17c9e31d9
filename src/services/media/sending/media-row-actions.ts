import type { MessageState } from '@/core/message-state';
import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import type { ChatMessage, MessageRowId } from '@/services/chat/chat-records';
import { conversationById, messageById, replaceMessage } from '@/services/chat/messages/in-memory';
import { withUnread } from '@/services/chat/unread';
import { removeChosenCopy } from '@/services/media/media-folders';
import { removePendingSources } from '@/services/media/pending-sources';
import type { MediaOutgoingPorts } from './media-outgoing-types';

type Ports = Pick<
  MediaOutgoingPorts,
  | 'fileTasks'
  | 'persistMsg'
  | 'persistDelMsg'
  | 'noteDeleted'
  | 'persistable'
  | 'removeDeletedCopies'
  | 'retryHandler'
>;

/** Deletes messages, marks unsent ones as failed, and tries again to decrypt unreadable ones. */
export function createMediaRowActions(state: MessageState, ports: Ports) {
  /**
   * Stops uploading the media of these messages. Deletes the local copies once the stopped uploads
   * no longer read them.
   */
  function discardMediaSources(
    conversationId: string,
    messages: readonly ChatMessage[],
    owner: Did | null = state.ownerDid,
  ): void {
    const ends = messages.map(({ id }) => ports.fileTasks.stopFileSend(owner, conversationId, id));
    const copies = messages.flatMap(({ pendingMediaUris = [], mediaUris = [], mediaUri }) => [
      ...pendingMediaUris,
      ...mediaUris,
      // For a sent video, `mediaUri` still names the copy from which it was sent. It must be
      // deleted too.
      ...(mediaUri ? [mediaUri] : []),
    ]);
    if (copies.length === 0) return;
    Promise.all(ends)
      .then(() => {
        removePendingSources(copies);
        copies.forEach(removeChosenCopy);
      })
      .catch(logFailure('[chat] 清理已删除消息的待发送副本失败:'));
  }

  function remove(name: string, id: MessageRowId, { isSetAside = false } = {}): void {
    const conversation = conversationById(state, name);
    const message = messageById(conversation, id);
    if (!conversation || !message) return;
    discardMediaSources(conversation.id, [message]);
    state.replace(name, (conversation) => {
      const messages = conversation.messages.filter((message) => message.id !== id);
      return withUnread({ ...conversation, messages });
    });
    ports.persistDelMsg(conversation.id, id, isSetAside ? message : undefined);
    state.persistConversation(name);
    const db = ports.persistable();
    if (!db || !state.ownerDid) return;
    ports
      .removeDeletedCopies(db, state.ownerDid)
      .catch(logFailure('[chat] 清理已删除消息的本地副本失败:'));
  }

  return {
    discardMediaSources,

    markSendFailed(conversationId: string, id: MessageRowId, error: string): void {
      console.warn(`[chat] 消息落失败态 conv=${conversationId} msg=${id}:`, error);
      const message = messageById(conversationById(state, conversationId), id);
      if (!message) return;
      const failed: ChatMessage = { ...message, status: 'failed', error };
      replaceMessage(state, conversationId, id, failed);
      void ports.persistMsg(conversationId, failed);
    },

    deleteMessageLocal(name: string, id: MessageRowId): void {
      const conversation = conversationById(state, name);
      const message = messageById(conversation, id);
      if (conversation?.groupId && message) ports.noteDeleted([message]);
      remove(name, id);
    },

    setTextAside: (name: string, id: MessageRowId): void => remove(name, id, { isSetAside: true }),

    retryUndecryptable(conversationId: string): void {
      const conversation = conversationById(state, conversationId);
      if (conversation) ports.retryHandler()?.(conversation.did);
    },
  };
}
