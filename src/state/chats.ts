import { useSyncExternalStore } from 'react';
import { appCore } from '@/core/app-core';
import { messageStateOf } from '@/core/create-app-core';
import { isCalled } from '@/core/message-state';
import type { ChatMessage, MessageRowId } from '@/services/chat/chat-records';
import { createAccountDataLifecycle } from '@/services/chat/device-store/account-data-lifecycle';
import {
  accountDataPorts,
  accountLifecycleDeps,
} from '@/services/chat/device-store/account-lifecycle-ports';
import { createChatAccessors } from '@/services/chat/device-store/chat-accessors';
import { assembleChatStore } from '@/services/chat/device-store/chat-assembly';
import { createChatRegistry } from '@/services/chat/device-store/chat-registry';
import { createLoadBackTo } from '@/services/chat/device-store/load-back-to';
import { createLocateTarget } from '@/services/chat/device-store/locate-target';
import { findStored } from '@/services/chat/messages/older-messages';
import { createAccountLifecycle } from './account-lifecycle';
import * as accounts from './accounts';
import * as contacts from './contacts';
import * as convPrefs from './conv-prefs';
import * as groupAvatars from './group-avatars';
import * as groups from './groups';
import { identityContext } from './identity-context';
import * as myProfile from './my-profile';
import * as privacyPrefs from './privacy-prefs';
import * as twoFactor from './two-factor';

export type {
  CallRecord,
  ChatMessage,
  Conversation,
  MeetingRecord,
  MessageOrder,
  MessageStatus,
} from '@/services/chat/chat-records';
export { cmpMessage } from '@/services/chat/message-order';
export {
  isUserMessagePreview,
  messageDigest,
  messagePreview,
  messagePreviewIcon,
  messagePreviewText,
} from '@/services/chat/view/message-preview';

// The chats of this process. They are created once, while this module loads, and serve every
// identity.
const { messages } = appCore;
const state = messageStateOf(appCore);
const { lent, setters } = createChatRegistry();
const accountDid = () => identityContext.auth().did;
const timeline = assembleChatStore(state, lent, {
  ...{ accountDid, contacts, convPrefs, groups, privacyPrefs },
});

const stores = { accounts, contacts, convPrefs, groups, groupAvatars, myProfile, twoFactor };
const accountData = createAccountDataLifecycle(
  accountDataPorts(state, timeline, accountDid, stores),
);
const lifecycle = createAccountLifecycle(
  identityContext,
  accountLifecycleDeps(accountData, stores),
);

export const {
  snapshot: getConversations,
  shown: getShownConversations,
  subscribe: subscribeConversations,
  isLoaded: getChatsLoaded,
  isSyncing: getSyncing,
  hasSynced: getSyncedOnce,
  setSyncing,
  markSyncedOnce,
  resetSyncStatus,
  conversationDids,
  beginMergeBatch,
  endMergeBatch,

  sendMessage,
  sendGroupMessage,
  sendMessageAutoTranslate,
  sendMediaMessage,
  sendAlbumMessage,
  resend,
  deleteMessageLocal,
  retryUndecryptable,
  editMessage,
  sendReaction,

  setActiveConversation,
  onAppForeground,
  markRead,
  markUnread,
  allowsIncomingMsg,

  addConversation,
  addGroupConversation,
  removeConversation,
  removeGroupConversationIfEmpty,
  updateRemark,
  setConversationMuted,
  migrateLegacyPrefs,
  conversationIdForGroup,
  conversationSessionId,
  loadOlderMessages,

  appendIncomingMessage,
  appendSyncedSent,
  appendUndecryptable,
  appendIncomingGroupMessage,
  applyIncomingEdit,
  applyIncomingEditByPeer,
  applyIncomingGroupEdit,
  applyIncomingReaction,
  applyIncomingGroupReaction,
  markSentDelivered,
  markSentRead,
  markGroupSentRead,
  appendCallRecord,
  appendSystemMessage,
  appendMeetingRecord,
  appendLocalGroupSystemMessage,

  isPersistReady,
  resumeOutbox,
  stopOutbox,
  flushOutbox,
  flushOutboxForGroup,
} = messages;

/** Finds a message, even if it isn't in memory. Null if this phone doesn't have it. */
export const findStoredMessage = (
  conversationId: string,
  id: MessageRowId,
): Promise<ChatMessage | null> => findStored(accountDid(), conversationId, id);

export const loadBackTo = createLoadBackTo(state, (...page) => messages.loadOlderMessages(...page));

export const { setCatchUpBeforeDelete, refreshAccountConvPrefs, reviveConv } = timeline;

export const {
  setMessageSender,
  setGroupMessageSender,
  setPrivacyGroupMessageSender,
  setLostTextFinder,
  setReactionSender,
  setEditSender,
  setReadReceiptSender,
  setGroupReadReceiptSender,
  setPrivacyGroupReadReceiptSender,
  setGroupSystemBroadcaster,
  setGroupMeetingRecordBroadcaster,
  setRetryHandler,
  setPeerPullHandler,
  setIncomingNotifier,
  setIncomingGroupNotifier,
  setCallRecordNotifier,
  setMeetingEndedNotifier,
  setForegroundChecker,
} = setters;

export const {
  lastMessage,
  displayName,
  totalUnread,
  broadcastGroupSystemMessage,
  broadcastGroupMeetingRecord,
  notifyMeetingEnded,
} = createChatAccessors({
  ...{ messages, lent },
  isConvVisible: convPrefs.isConvVisible,
});

export const { waitForLocalAccountData } = accountData;

export const {
  login,
  logout,
  signOutCurrentIdentity,
  signOutRemovedDevice,
  revokeIdentity,
  revokeIdentityAndSwitch,
  finishCleanups,
  switchIdentity,
  releasePushForAddIdentity,
  restorePushAfterAddIdentity,
  nextIdentityAfter,
  removeIdentity,
  hydrateAuth,
  getLocalIdentity,
  refreshWalletCreationChain,
} = lifecycle;

export const { authSnapshot } = identityContext;

export const useAuth = () =>
  useSyncExternalStore(identityContext.subscribeAuth, identityContext.auth);

export const useConversations = () =>
  useSyncExternalStore(subscribeConversations, getShownConversations);

export const useConversation = (id: string) =>
  useSyncExternalStore(subscribeConversations, () =>
    getShownConversations().find((conversation) => isCalled(conversation, id)),
  );

export const useChatsLoaded = () => useSyncExternalStore(subscribeConversations, getChatsLoaded);
export const useSyncing = () => useSyncExternalStore(messages.subscribeSync, getSyncing);
export const useSyncedOnce = () => useSyncExternalStore(messages.subscribeSync, getSyncedOnce);

export const useTotalUnread = () => useSyncExternalStore(subscribeUnread, totalUnread);

/**
 * Listens for changes of the unread count. They may also come from the preferences, because hidden
 * conversations don't count.
 */
function subscribeUnread(listener: () => void): () => void {
  const ends = [subscribeConversations(listener), convPrefs.subscribeConvPrefs(listener)];
  return () => {
    for (const end of ends) end();
  };
}

const locate = createLocateTarget();

export const { requestLocate } = locate;

/** The message to which an open conversation has to scroll. */
export const useLocateTarget = () =>
  useSyncExternalStore(locate.subscribeLocateTarget, locate.getLocateTarget);
