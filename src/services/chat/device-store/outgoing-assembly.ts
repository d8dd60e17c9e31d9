import type { MessageState } from '@/core/message-state';
import { upsertMessage } from '@/services/chat/chat-dao';
import type { ConversationTimeline } from '@/services/chat/conversation-timeline';
import type { MessageStorage } from '@/services/chat/message-storage';
import { createLostTexts } from '@/services/chat/messages/lost-texts';
import { createMessageMutations } from '@/services/chat/messages/message-mutations';
import { createOutgoingMessages } from '@/services/chat/messages/outgoing-messages';
import { createReceiptApplication } from '@/services/chat/messages/receipt-application';
import type { Outbox } from '@/services/chat/outbox';
import { outboxHoldInfoOf, removeOutbox } from '@/services/chat/outbox-dao';
import { requestDeviceCheck } from '@/services/identity/device-removal-watch';
import { createMediaOutgoing } from '@/services/media/sending/media-outgoing';
import type { MediaSendTasks } from '@/services/media/sending/media-send-tasks';
import type { ChatRegistry } from './chat-registry';
import type { assembleIncoming } from './incoming-assembly';

interface OutgoingSurroundings {
  incoming: Pick<
    ReturnType<typeof assembleIncoming>,
    'applyReactionLocal' | 'applyEarly' | 'appendSystemMessage'
  >;
  storage: MessageStorage;
  timeline: ConversationTimeline;
  outbox: Outbox;
  fileSends: MediaSendTasks;
}

/**
 * Puts together the code that sends texts, media, edits and reactions, and finds out which of them
 * have arrived.
 */
export function assembleOutgoing(
  state: MessageState,
  lent: ChatRegistry['lent'],
  { incoming, storage, timeline, outbox, fileSends }: OutgoingSurroundings,
) {
  const { persistMsg, persistDelMsg } = storage;

  const mutations = createMessageMutations(state, {
    writeMessage: persistMsg,
    applyReactionLocal: incoming.applyReactionLocal,
    appendSystemMessage: incoming.appendSystemMessage,
    editSender: () => lent('editSender'),
    reactionSender: () => lent('reactionSender'),
    fetchLinkPreview: async (url) =>
      (await import('@/services/media/link-preview')).fetchLinkPreview(url),
  });
  const { waiting, publish, confirm, resendText, ...texts } = createOutgoingMessages(state, {
    nextId() {
      const id = state.nextLocalId('m');
      return { id, sequence: state.idSequence };
    },
    outbox,
    writeMessage: persistMsg,
    deleteMessage: persistDelMsg,
    replaceRow: storage.persistReplacement,
    onConfirmed(conversationId, formerId, id) {
      mutations.renameUnsent(formerId, id);
      incoming.applyEarly(conversationId, id);
      receipts.applyEarlyReceipts(conversationId, id);
      // If a text was sent, the connection works, so waiting edits and reactions are sent too.
      void mutations.sendUnsentChanges();
    },
    reviveConversation: timeline.reviveConvOnSend,
    sendExistingMedia: (conversationId, text) => media.sendExistingMedia(conversationId, text),
    sender: () => lent('messageSender'),
    groupSender: (isPrivacy) =>
      lent(isPrivacy ? 'privacyGroupMessageSender' : 'groupMessageSender'),
    schedulePreview: mutations.schedulePreview,
    // A store could wrongly report the identity as revoked. The device check asks for a proof
    // before it signs the user out.
    revokeIdentity: () => requestDeviceCheck('did-revoked'),
  });
  const lostTexts = createLostTexts(state, {
    writeMessage: persistMsg,
    finder: () => lent('lostTextFinder'),
    publish,
    loadOlderMessages: storage.loadOlderMessages,
  });
  const receipts = createReceiptApplication(state, {
    writeMessages: storage.persistChanged,
    lostTexts,
  });
  const media = createMediaOutgoing(state, {
    ...{ fileTasks: fileSends, outbox, texts: { waiting, publish, confirm, resendText } },
    ...{ upsertMessage, outboxHoldInfo: outboxHoldInfoOf, removeOutbox },
    ...{ persistMsg, persistDelMsg, persistable: storage.persistable },
    noteDeleted: storage.noteDeleted,
    removeDeletedCopies: async (...copies) =>
      (await import('@/services/media/deleted-copies')).removeDeletedCopies(...copies),
    reviveConvOnSend: timeline.reviveConvOnSend,
    retryHandler: () => lent('retryHandler'),
    loadSender: async () => (await import('@/services/media/media-sender')).mediaSender,
  });
  return { ...mutations, ...texts, ...media, ...receipts };
}
