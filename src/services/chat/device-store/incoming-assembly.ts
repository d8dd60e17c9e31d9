import type { MessageState } from '@/core/message-state';
import type { Did } from '@/lib/did';
import { mergeTerminal } from '@/services/chat/call-terminal';
import { createCallTimeline } from '@/services/chat/call-timeline';
import * as dao from '@/services/chat/chat-dao';
import type { ConversationTimeline } from '@/services/chat/conversation-timeline';
import type { MessageStorage } from '@/services/chat/message-storage';
import { createIncomingGroupMessages } from '@/services/chat/messages/incoming-group-messages';
import { createIncomingMessages } from '@/services/chat/messages/incoming-messages';
import { createMessageReads } from '@/services/chat/messages/message-reads';
import { createReceivedChanges } from '@/services/chat/messages/received-changes';
import { createTextsSetAside } from '@/services/chat/messages/texts-set-aside';
import { createSystemRecords } from '@/services/chat/system-records';
import { meetingRecordPreview } from '@/services/chat/view/message-preview';
import type { ChatRegistry } from './chat-registry';

type ReadPorts = Parameters<typeof createMessageReads>[1];

export interface IncomingNeighbours extends Pick<ReadPorts, 'accountDid'> {
  contacts: Pick<ReadPorts, 'isBlocked' | 'isContact'> & {
    isBlockListReadyForAccount(did: Did): boolean;
  };
  convPrefs: { advanceReadWatermark(sessionId: string, ts: number): void };
  privacyPrefs: {
    privacyPrefsOf(did: Did): ReturnType<ReadPorts['privacy']>;
    privacyPrefsSettledFor(did: Did): boolean;
    subscribePrivacyPrefs: ReadPorts['subscribePrivacy'];
    hydratePrivacyPrefs(did: Did): Promise<void>;
  };
}

/** Connects the code that handles received messages and changes, and that marks messages as read. */
export function assembleIncoming(
  state: MessageState,
  lent: ChatRegistry['lent'],
  neighbours: IncomingNeighbours,
  { persistable, persistMsg, leaveNewest, wasDeleted }: MessageStorage,
  timeline: ConversationTimeline,
  outgoing: Pick<Parameters<typeof createIncomingGroupMessages>[1], 'confirmReturned'> &
    Pick<Parameters<typeof createReceivedChanges>[1], 'isUnsent'>,
) {
  const { addConversation, addGroupConversation, reviveConv } = timeline;
  const isForeground = () => lent('foregroundChecker')?.() ?? false;

  const reads = assembleReads(state, lent, neighbours, timeline, leaveNewest);
  const { accountDid } = neighbours;
  const { confirmReturned, isUnsent } = outgoing;
  const changes = createReceivedChanges(state, { accountDid, isUnsent, writeMessage: persistMsg });
  const incoming = createIncomingMessages(state, {
    writeMessage: persistMsg,
    applyEarly: changes.applyEarly,
    applyIncomingReaction: changes.applyIncomingReaction,
    allowsIncoming: reads.allowsIncomingMsg,
    ensureConversation: addConversation,
    reviveConversation: reviveConv,
    isForeground,
    noteRead: reads.noteReadOnArrival,
    notifyIncoming: (notice) => lent('incomingNotifier')?.(notice),
  });
  const groups = createIncomingGroupMessages(state, {
    ...{ addGroupConversation, reviveConv, persistMsg, isForeground },
    ...{ confirmReturned, wasDeleted },
    applyEarly: changes.applyEarly,
    applyIncomingGroupReaction: changes.applyIncomingGroupReaction,
    noteRead: reads.noteReadOnArrival,
    notifyIncomingGroup: (conversationId) => lent('incomingGroupNotifier')?.(conversationId),
  });
  const aside = createTextsSetAside(state, {
    ...{ persistable, isForeground, writeMessage: persistMsg, applyEarly: changes.applyEarly },
  });
  const calls = createCallTimeline(state, {
    ...{ ...dao, persistable, persistMsg, mergeTerminal, addConversation, reviveConv },
    isAppForeground: isForeground,
    notifyCallRecord: (notice) => lent('callRecordNotifier')?.(notice),
  });
  const records = createSystemRecords(state, { persistMsg, meetingRecordPreview });
  return {
    ...{ ...reads, ...changes, ...incoming, ...groups, ...aside, ...calls, ...records },
  };
}

const assembleReads = (
  state: MessageState,
  lent: ChatRegistry['lent'],
  { accountDid, contacts, convPrefs, privacyPrefs }: IncomingNeighbours,
  { conversationSessionId }: ConversationTimeline,
  leaveNewest: MessageStorage['leaveNewest'],
) =>
  createMessageReads(state, {
    leaveNewest,
    accountDid,
    blockListReady: (did) => contacts.isBlockListReadyForAccount(did),
    isBlocked: (did, sentAt) => contacts.isBlocked(did, sentAt),
    isContact: (did) => contacts.isContact(did),
    privacy: () => privacyPrefs.privacyPrefsOf(accountDid()),
    privacyKnown: () => privacyPrefs.privacyPrefsSettledFor(accountDid()),
    subscribePrivacy: (listener) => privacyPrefs.subscribePrivacyPrefs(listener),
    loadPrivacy: () => void privacyPrefs.hydratePrivacyPrefs(accountDid()),
    readSender: () => lent('readReceiptSender'),
    groupReadSender: () => lent('groupReadReceiptSender'),
    privacyReadSender: () => lent('privacyGroupReadReceiptSender'),
    pullConversation: (conversation) => void lent('peerPullHandler')?.(conversation),
    advanceReadWatermark({ id }, ts) {
      const sessionId = conversationSessionId(id);
      if (sessionId) convPrefs.advanceReadWatermark(sessionId, ts);
    },
  });
