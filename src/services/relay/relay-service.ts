import { appCore } from '@/core/app-core';
import { setPrefCommittedNotifier } from '@/services/account/conv-prefs/pref-notice';
import { hangupTrace, inviteTrace } from '@/services/call/call-timing';
import { bindCallRefLinkAccount, callRefLink } from '@/services/call/signals/call-ref-links';
import * as meetingAnswers from '@/services/call/signals/meeting-answers';
import * as contactService from '@/services/contacts/contact-service';
import { refreshAfterContactChange } from '@/services/contacts/contacts-sync';
import * as devices from '@/services/e2ee/device-session';
import { loadGroupVisibleFrom } from '@/services/groups/store/group-visible-from';
import { requestDeviceCheck } from '@/services/identity/device-removal-watch';
import { prewarmRelays } from '@/services/sfu/relay-selector';
import * as chats from '@/state/chats';
import * as contacts from '@/state/contacts';
import * as groups from '@/state/groups';
import { createRelayRuntime } from './create-relay-runtime';
import { exclusionsFor } from './receipts/receipt-ledger';

// Commands of the message state are looked up when they are called.
const {
  ownerDid,
  snapshot,
  hasSynced,
  setSyncing,
  markSyncedOnce,
  conversationDids,
  beginMergeBatch,
  endMergeBatch,
  flushMergeBatch,
  isPersistReady,
  allowsIncomingMsg,
  appendIncomingMessage,
  appendSyncedSent,
  appendUndecryptable,
  appendLocalGroupSystemMessage,
  applyIncomingReaction,
  applyIncomingEditByPeer,
  markSentDelivered,
  markSentRead,
  markGroupSentRead,
} = appCore.messages;

const chatCommands = {
  ...{ ownerDid, setSyncing, markSyncedOnce, conversationDids },
  ...{ beginMergeBatch, endMergeBatch, flushMergeBatch },
  ...{ isPersistReady, allowsIncomingMsg, appendIncomingMessage, appendSyncedSent },
  ...{ appendUndecryptable, appendLocalGroupSystemMessage, applyIncomingReaction },
  ...{ applyIncomingEditByPeer, markSentDelivered, markSentRead, markGroupSentRead },
};

/** The messaging of this process. It runs for one identity at a time. */
export const relayService = createRelayRuntime({
  ...chatCommands,
  ...devices,
  ...meetingAnswers,
  getSyncedOnce: hasSynced,
  hasPrivacyHistory: () => snapshot().some(({ kind }) => kind === 'privacy'),
  ...{ requestDeviceCheck, prewarmRelays, exclusionsFor, loadGroupVisibleFrom },
  ...{ hangupTrace, inviteTrace, bindCallRefLinkAccount, callRefLink, refreshAfterContactChange },
  // There are no pushes yet that would wait for it.
  notePushedRefDecoded() {},

  // The stores need services that in turn need this one, so they may be loading still.
  senderSlots: () => ({ ...chats, ...contactService, setPrefCommittedNotifier }),
  waitForLocalAccountData: (did) => chats.waitForLocalAccountData(did),
  refreshAccountConvPrefs: (did) => chats.refreshAccountConvPrefs(did),
  refreshBlocksFromStore: (did) => contacts.refreshBlocksFromStore(did),
  subscribeMyGroups: (listener) => groups.subscribeMyGroups(listener),
  getMyGroupIds: () => groups.getMyGroupIds(),
});
