import type { MessageState } from '@/core/message-state';
import { serverTimeNow } from '@/core/server-clock';
import { markHydrateOffset, timedHydrate } from '@/diagnostics/cold-start';
import { pushLog } from '@/diagnostics/push-diag-log';
import { logFailure } from '@/lib/errors';
import { sessionIdOf } from '@/services/account/conv-prefs/conv-session-id';
import * as avatars from '@/services/avatar/avatar-display-cache';
import * as dao from '@/services/chat/chat-dao';
import {
  type ConversationTimelinePorts,
  createConversationTimeline,
} from '@/services/chat/conversation-timeline';
import { createMessageStorage } from '@/services/chat/message-storage';
import type * as DeletedCopies from '@/services/media/deleted-copies';
import { removeLeftovers } from '@/services/media/leftovers';
import { createMediaSendTasks } from '@/services/media/sending/media-send-tasks';
import { getAccountDb, openAccountDb, withOtherAccountDb } from '@/state/db/account-db';
import { boostNewConvIfPeerBoosted, registerPeerConvResolver } from '@/state/db/db-boost';
import type { ChatRegistry } from './chat-registry';
import { assembleIncoming, type IncomingNeighbours } from './incoming-assembly';
import { assembleOutbox } from './outbox-assembly';
import { assembleOutgoing } from './outgoing-assembly';

/** The stores that the chats use. */
export interface ChatNeighbours extends IncomingNeighbours {
  convPrefs: ConversationTimelinePorts['prefs'];
  groups: Pick<ConversationTimelinePorts, 'allMyGroups'>;
}

/**
 * Creates every part of the chats once and registers their functions as commands in `state`, where
 * the rest of the app finds them. Parts that need each other are connected by functions, which look
 * the other part up when it is used.
 */
export function assembleChatStore(
  state: MessageState,
  lent: ChatRegistry['lent'],
  neighbours: ChatNeighbours,
) {
  const storage = assembleStorage(state);
  const fileSends = createMediaSendTasks();
  const timeline = createConversationTimeline(state, {
    ...{ ...dao, ...storage, boostNewConvIfPeerBoosted, prefs: neighbours.convPrefs },
    sessionIdOf: ({ kind = 'direct', groupId, did }, owner) =>
      sessionIdOf({ kind, groupId, peerDid: did }, owner) ?? null,
    withOtherAccountDb,
    allMyGroups: () => neighbours.groups.allMyGroups(),
    stopConversationFileSends: fileSends.stopConversationFileSends,
    discardMediaSources: (...sources) => outgoing.discardMediaSources(...sources),
    removeDeletedCopies,
    async clearNotifications(sessionId) {
      const { notifLedger } = await import('@/services/push/notif-ledger');
      await notifLedger.clearSessionNotifications((id) => id === sessionId);
    },
  });
  const outbox = assembleOutbox(state, {
    ...{ storage, fileSends, conversationIdForGroup: timeline.conversationIdForGroup },
    outgoing: () => outgoing,
  });
  registerPeerConvResolver((did) => state.conversations.find((entry) => entry.did === did)?.id);
  const incoming = assembleIncoming(state, lent, neighbours, storage, timeline, {
    confirmReturned: (...item) => outgoing.confirmReturned(...item),
    isUnsent: (change) => outgoing.isUnsent(change),
  });
  const outgoing = assembleOutgoing(state, lent, {
    ...{ incoming, storage, timeline, outbox, fileSends },
  });

  state.bindCommands({
    ...{ ...storage, ...timeline, ...incoming, ...outgoing },
    resumeOutbox() {
      removeLeftovers();
      const db = storage.persistable();
      if (db && state.ownerDid) {
        removeDeletedCopies(db, state.ownerDid).catch(
          logFailure('[media] copies of deleted messages stay:'),
        );
      }
      for (const { id } of state.conversations) outgoing.leaveGivenUp(id);
      outgoing.resumeUnsentChanges().catch(logFailure('[chat] 未送出的改动恢复失败:'));
      incoming.resumeEarlyChanges().catch(logFailure('[chat] 等待正文的改动恢复失败:'));
      return outbox.resume();
    },
    stopOutbox() {
      outgoing.stopUnsentChanges();
      outbox.stop();
    },
    // Sends the waiting texts and changes. Before the messages are loaded, as when a push wakes the
    // app, this does nothing: the outbox starts by itself afterwards.
    async flushOutbox() {
      if (!state.loaded) return;
      await Promise.all([outbox.flush(), outgoing.sendUnsentChanges()]);
    },
    flushOutboxForGroup: async (groupId) => {
      if (!state.loaded) return;
      await Promise.all([outbox.flushForGroup(groupId), outgoing.sendUnsentChanges()]);
    },
  });
  return timeline;
}

const removeDeletedCopies: typeof DeletedCopies.removeDeletedCopies = async (...owned) =>
  (await import('@/services/media/deleted-copies')).removeDeletedCopies(...owned);

const assembleStorage = (state: MessageState) =>
  createMessageStorage(state, {
    ...{ ...dao, ...avatars, serverTimeNow, timedHydrate, markHydrateOffset, pushLog },
    getAccountDb,
    openAccountDb,
    daoLoadOlder: (db, conversationId, oldest, until) =>
      dao.loadOlderMessages(db, conversationId, dao.cursorOf(oldest), until),
    resumeOutbox: () => state.requireCommand('resumeOutbox')(),
  });
