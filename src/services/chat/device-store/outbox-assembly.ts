import type { MessageState } from '@/core/message-state';
import { messageOf } from '@/lib/errors';
import { hasMessage, upsertMessage } from '@/services/chat/chat-dao';
import type { MessageRowId } from '@/services/chat/chat-records';
import type { MessageStorage } from '@/services/chat/message-storage';
import { conversationById, messageById, replaceMessage } from '@/services/chat/messages/in-memory';
import type { createOutgoingMessages } from '@/services/chat/messages/outgoing-messages';
import { createOutbox, type Outbox, type OutboxChat } from '@/services/chat/outbox';
import * as dao from '@/services/chat/outbox-dao';
import type { createMediaOutgoing } from '@/services/media/sending/media-outgoing';
import type { createMediaSendTasks } from '@/services/media/sending/media-send-tasks';
import { isPhoneOffline } from '@/services/relay/lifecycle/net-phase';
import { createLoadBackTo } from './load-back-to';

interface OutboxSurroundings extends Pick<OutboxChat, 'conversationIdForGroup'> {
  storage: Pick<MessageStorage, 'persistable' | 'loadOlderMessages'>;
  fileSends: Pick<ReturnType<typeof createMediaSendTasks>, 'stopAllFileSends'>;
  /** A function, because the code that sends messages uses the outbox and is created after it. */
  outgoing(): Pick<
    ReturnType<typeof createMediaOutgoing>,
    'markSendFailed' | 'isMediaInFlight' | 'resend'
  > &
    Pick<ReturnType<typeof createOutgoingMessages>, 'leaveGivenUp'>;
}

export function assembleOutbox(
  state: MessageState,
  { storage, fileSends, outgoing, conversationIdForGroup }: OutboxSurroundings,
): Outbox {
  const find = (conversationId: string, id: MessageRowId) =>
    messageById(conversationById(state, conversationId), id);

  const loadBackTo = createLoadBackTo(state, storage.loadOlderMessages);

  /**
   * Loads a waiting text into memory before it is sent again. It may be older than the messages in
   * memory, and could otherwise neither be sent nor marked as failed.
   */
  async function resend(conversationId: string, id: MessageRowId, seq?: number): Promise<void> {
    if (!find(conversationId, id)) {
      const db = storage.persistable();
      if (!db || !(await hasMessage(db, id))) return outbox.done(id);
      if (!(await loadBackTo(conversationId, id))) throw new Error('ERR_MESSAGE_NOT_LOADED');
    }
    outgoing().resend(conversationId, id, seq);
  }

  const outbox = createOutbox(
    {
      current: storage.persistable,
      enqueue: dao.enqueueOutbox,
      remove: dao.removeOutbox,
      rememberSeq: dao.rememberOutboxSeq,
      holdInfo: dao.outboxHoldInfoOf,
      hold: dao.holdOutbox,
      bump: dao.bumpOutbox,
      due: dao.dueOutbox,
      ids: dao.outboxIds,
    },
    {
      conversations: () => state.conversations,
      conversationIdForGroup,
      isOffline: isPhoneOffline,
      markFailed(conversationId, id, reason) {
        outgoing().markSendFailed(conversationId, id, reason);
        outgoing().leaveGivenUp(conversationId);
      },
      resend: (conversationId, id, seq) =>
        void resend(conversationId, id, seq).catch((error) =>
          outbox.fail(conversationId, id, messageOf(error)),
        ),
    },
    {
      message: find,
      async persistSequence(db, conversationId, message, mediaSendSeq) {
        await upsertMessage(db, conversationId, { ...message, mediaSendSeq });
      },
      applySequence(conversationId, id, mediaSendSeq) {
        const message = find(conversationId, id);
        if (message) replaceMessage(state, conversationId, id, { ...message, mediaSendSeq });
      },
      inFlight: (conversationId, id) =>
        outgoing().isMediaInFlight(state.ownerDid, conversationId, id),
      stopAll: fileSends.stopAllFileSends,
    },
  );
  return outbox;
}
