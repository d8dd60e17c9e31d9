import type { MessageState } from '@/core/message-state';
import { serverTimeNow } from '@/core/server-clock';
import type { Did } from '@/lib/did';
import { CodedError } from '@/lib/errors';
import type { ChatMessage, MessageOrder, MessageRowId } from '@/services/chat/chat-records';
import { conversationById, messageById, replaceMessage } from '@/services/chat/messages/in-memory';
import { transferCancelled } from '@/services/media/transfer/transfer-cancellation';
import type { MediaOutgoingPorts } from './media-outgoing-types';

type Ports = Pick<
  MediaOutgoingPorts,
  'fileTasks' | 'texts' | 'outbox' | 'persistable' | 'upsertMessage' | 'persistMsg'
>;

export type MediaSend = ReturnType<ReturnType<typeof createMediaSends>>;

type LocalFiles = Pick<ChatMessage, 'mediaUri' | 'mediaUris' | 'pendingMediaUris'>;

/**
 * One attempt to send a media message. If the identity changes or the message is deleted, the
 * attempt ends at its next step and changes nothing more.
 */
export function createMediaSends(state: MessageState, ports: Ports) {
  const { waiting } = ports.texts;

  return function beginSend(name: string, formerId?: MessageRowId) {
    const conversationId = conversationById(state, name)?.id ?? name;
    const id = formerId ?? state.nextLocalId('m');
    const owner: Did | null = state.ownerDid;
    const { generation } = ports.outbox;
    const task = ports.fileTasks.beginFileSend(owner, conversationId, id);
    const { signal } = task;
    // Time and position are taken before the files are prepared. So the message stands above what
    // the user writes meanwhile, unless that is sent sooner.
    const ts = serverTimeNow();
    const order: MessageOrder = waiting.endOf(conversationId, ts, state.idSequence);

    const isCurrent = () => state.ownerDid === owner && ports.outbox.generation === generation;
    const find = () =>
      isCurrent() ? messageById(conversationById(state, conversationId), id) : undefined;

    function requireCurrent(): void {
      if (signal.aborted) throw transferCancelled();
      if (!isCurrent() || !conversationById(state, conversationId)) {
        throw new CodedError('ERR_MEDIA_CONTEXT_CHANGED');
      }
    }

    function requireMessage(): ChatMessage {
      requireCurrent();
      const message = find();
      if (message) return message;
      throw new CodedError('MEDIA_MESSAGE_REMOVED');
    }

    return {
      conversationId,
      id,
      owner,
      task,
      find,
      requireCurrent,
      requireMessage,

      /**
       * Shows the message. If it is sent again, it keeps its former text, which lists the items
       * that are already uploaded.
       */
      show(text: string, files: LocalFiles): void {
        const former = find();
        if (former) {
          waiting.beginAgain(conversationId, { ...former, ...files, ts, progress: 0 });
          return;
        }
        const message: ChatMessage = {
          ...{ id, fromMe: true, text, ts, status: 'sending', progress: 0, order },
          ...files,
        };
        waiting.place(conversationId, message);
        void ports.persistMsg(conversationId, message);
        state.persistConversation(conversationId);
      },

      /** Changes the message in memory only. */
      change(changes: Partial<ChatMessage>): void {
        const message = find();
        if (message) replaceMessage(state, conversationId, id, { ...message, ...changes });
      },

      /**
       * Writes the message to the database, so that sending can go on from there after a restart.
       */
      async save(): Promise<void> {
        const message = requireMessage();
        const db = ports.persistable();
        if (db) await ports.upsertMessage(db, conversationId, message);
        else if (owner) throw new CodedError('ERR_MEDIA_STORAGE_NOT_READY');
        requireMessage();
      },

      fail(error: string): void {
        const message = find();
        if (!message) return;
        const failed: ChatMessage = { ...message, status: 'failed', error };
        replaceMessage(state, conversationId, id, failed);
        void ports.persistMsg(conversationId, failed);
        waiting.leaveGivenUp(conversationId);
      },
    };
  };
}
