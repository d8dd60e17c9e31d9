import type { MessageState } from '@/core/message-state';
import { serverTimeNow } from '@/core/server-clock';
import { markHydrateOffset, timedHydrate } from '@/diagnostics/cold-start';
import { pushLog } from '@/diagnostics/push-diag-log';
import type { Did } from '@/lib/did';
import { sessionIdOf } from '@/services/account/conv-session-id';
import * as avatars from '@/services/avatar/avatar-display-cache';
import { mergeTerminal } from '@/services/chat/call-terminal';
import { createCallTimeline } from '@/services/chat/call-timeline';
import * as dao from '@/services/chat/chat-dao';
import {
  type ConversationTimelinePorts,
  createConversationTimeline,
} from '@/services/chat/conversation-timeline';
import { meetingRecordPreview } from '@/services/chat/message-preview';
import { createMessageStorage } from '@/services/chat/message-storage';
import { createIncomingGroupMessages } from '@/services/chat/messages/incoming-group-messages';
import { createIncomingMessages } from '@/services/chat/messages/incoming-messages';
import { createMessageMutations } from '@/services/chat/messages/message-mutations';
import { createMessageReads } from '@/services/chat/messages/message-reads';
import { createOutgoingMessages } from '@/services/chat/messages/outgoing-messages';
import { createReceiptApplication } from '@/services/chat/messages/receipt-application';
import { createSystemRecords } from '@/services/chat/system-records';
import { requestDeviceCheck } from '@/services/identity/device-removal-watch';
import { createMediaOutgoing } from '@/services/media/sending/media-outgoing';
import { createMediaSendTasks } from '@/services/media/sending/media-send-tasks';
import { getAccountDb, openAccountDb, withOtherAccountDb } from '@/state/db/account-db';
import { boostNewConvIfPeerBoosted, registerPeerConvResolver } from '@/state/db/db-boost';
import type { ChatRegistry } from './chat-registry';
import { assembleOutbox } from './outbox-assembly';

type ReadPorts = Parameters<typeof createMessageReads>[1];

/** The stores beside the chats. They may still be loading, so they are asked only at use. */
export interface ChatNeighbours {
  contacts: Pick<ReadPorts, 'isBlocked' | 'isContact'> & {
    isBlockListReadyForAccount(did: Did): boolean;
  };
  convPrefs: ConversationTimelinePorts['prefs'];
  privacyPrefs: { getPrivacyPrefsSnapshot: ReadPorts['privacy'] };
  groups: Pick<ConversationTimelinePorts, 'allMyGroups'>;
  /** Empty while nobody is signed in. */
  accountDid(): Did;
}

export type ChatStore = ReturnType<typeof assembleChatStore>;

/** Builds every part of the chats once, and makes its operations commands of the message state. */
export function assembleChatStore(
  state: MessageState,
  { lent }: ChatRegistry,
  neighbours: ChatNeighbours,
) {
  const { accountDid } = neighbours;
  const isForeground = () => lent('foregroundChecker')?.() ?? false;

  const storage = assembleStorage(state);
  const { persistMsg, persistDelMsg } = storage;
  const fileSends = createMediaSendTasks();
  const timeline = createConversationTimeline(state, {
    ...dao,
    ...storage,
    sessionIdOf: ({ kind = 'direct', groupId, did }, owner) =>
      sessionIdOf({ kind, groupId, peerDid: did }, owner) ?? null,
    boostNewConvIfPeerBoosted,
    withOtherAccountDb: (did, use) => withOtherAccountDb(did, use),
    prefs: neighbours.convPrefs,
    allMyGroups: () => neighbours.groups.allMyGroups(),
    stopConversationFileSends: fileSends.stopConversationFileSends,
    discardMediaSources: (...args) => media.discardMediaSources(...args),
  });
  const outbox = assembleOutbox(state, {
    ...{ storage, fileSends, conversationIdForGroup: timeline.conversationIdForGroup },
    media: () => media,
  });
  registerPeerConvResolver((did) => state.conversations.find((entry) => entry.did === did)?.id);

  const reads = createMessageReads(state, {
    accountDid,
    blockListReady: (did) => neighbours.contacts.isBlockListReadyForAccount(did),
    isBlocked: (did) => neighbours.contacts.isBlocked(did),
    isContact: (did) => neighbours.contacts.isContact(did),
    privacy: () => neighbours.privacyPrefs.getPrivacyPrefsSnapshot(),
    readSender: () => lent('readReceiptSender'),
    groupReadSender: () => lent('groupReadReceiptSender'),
    privacyReadSender: () => lent('privacyGroupReadReceiptSender'),
    pullConversation: (conversation) => void lent('peerPullHandler')?.(conversation),
    advanceReadWatermark({ id }, ts) {
      const sessionId = timeline.conversationSessionId(id);
      if (sessionId) neighbours.convPrefs.advanceReadWatermark(sessionId, ts);
    },
  });
  const { resendText, ...outgoing } = createOutgoingMessages(state, {
    nextId() {
      const id = state.nextLocalId('m');
      return { id, sequence: state.idSequence };
    },
    writeMessage: persistMsg,
    deleteMessage: persistDelMsg,
    reviveConversation: timeline.reviveConvOnSend,
    sendExistingMedia: (...args) => media.sendExistingMedia(...args),
    sender: () => lent('messageSender'),
    groupSender: (isPrivacy) =>
      lent(isPrivacy ? 'privacyGroupMessageSender' : 'groupMessageSender'),
    schedulePreview: (...args) => mutations.schedulePreview(...args),
    // A store may say so without being right: the check asks for the proof, and then signs out.
    revokeIdentity: () => requestDeviceCheck('did-revoked'),
    outbox,
  });
  const media = createMediaOutgoing(state, {
    ...{ persistMsg, persistDelMsg, resendText },
    retryHandler: () => lent('retryHandler'),
  });
  const { applyReactionLocal, traceCommit, ...incoming } = createIncomingMessages(state, {
    writeMessage: persistMsg,
    allowsIncoming: reads.allowsIncomingMsg,
    ensureConversation: timeline.addConversation,
    reviveConversation: timeline.reviveConv,
    isForeground,
    sendReadReceipt: reads.fireReadReceipt,
    notifyIncoming: (notice) => lent('incomingNotifier')?.(notice),
  });
  const incomingGroups = createIncomingGroupMessages(state, {
    ...{ applyReactionLocal, traceCommit, persistMsg },
    addGroupConversation: timeline.addGroupConversation,
    reviveConv: timeline.reviveConv,
    isAppForeground: isForeground,
    fireReadReceipt: reads.fireReadReceipt,
  });
  const calls = createCallTimeline(state, {
    ...{ ...dao, ...storage, mergeTerminal },
    addConversation: timeline.addConversation,
    reviveConv: timeline.reviveConv,
    isAppForeground: isForeground,
    notifyCallRecord: (notice) => lent('callRecordNotifier')?.(notice),
  });
  const mutations = createMessageMutations(state, {
    ...{ accountDid, applyReactionLocal, writeMessage: persistMsg },
    editSender: () => lent('editSender'),
    reactionSender: () => lent('reactionSender'),
    fetchLinkPreview: async (url) =>
      (await import('@/services/media/link-preview')).fetchLinkPreview(url),
  });

  const { sendMediaMessage, sendAlbumMessage, resend, retryUndecryptable, deleteMessageLocal } =
    media;
  state.bindCommands({
    ...{ ...storage, ...timeline, ...reads, ...outgoing, ...incoming, ...incomingGroups },
    ...{ ...calls, ...mutations, ...createReceiptApplication(state, { writeMessage: persistMsg }) },
    ...createSystemRecords(state, { persistMsg, meetingRecordPreview }),
    ...{ sendMediaMessage, sendAlbumMessage, resend, retryUndecryptable, deleteMessageLocal },
    resumeOutbox: outbox.resume,
    stopOutbox: outbox.stop,
    // Woken by a push, the app has no messages in memory yet. Once it has, the outbox goes on anyway.
    flushOutboxForGroup: async (groupId) => {
      if (state.loaded) await outbox.flushForGroup(groupId);
    },
  });
  return timeline;
}

const assembleStorage = (state: MessageState) =>
  createMessageStorage(state, {
    ...{ ...dao, ...avatars, serverTimeNow, timedHydrate, markHydrateOffset, pushLog },
    getAccountDb: (did) => getAccountDb(did),
    openAccountDb: (did) => openAccountDb(did),
    daoLoadOlder: (db, conversationId, oldest) =>
      dao.loadOlderMessages(db, conversationId, dao.cursorOf(oldest)),
    resumeOutbox: () => state.requireCommand('resumeOutbox')(),
  });
