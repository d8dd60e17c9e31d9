import type { MessageState } from '@/core/message-state';
import type { timedHydrate } from '@/diagnostics/cold-start';
import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { createSharedRuns } from '@/lib/shared-runs';
import { pause } from '@/lib/wait';
import { readAccountData } from '@/services/account/read-account-data';
import { conversationById, messageById } from '@/services/chat/messages/in-memory';
import type { AccountDb } from '@/state/db/create-account-db';
import { joinBegun } from './begun-chats';
import type { ChatDao } from './chat-dao';
import type { ChatMessage, Conversation, MessageRowId } from './chat-records';
import { isWaiting } from './message-order';
import { createDeletedMessages } from './tables/deleted-messages';
import { createMessageWrites, type MessageWritePorts } from './tables/message-writes';
import { unreadCountOf, withUnread } from './unread';

/** How long after the chats were loaded their older unread messages are counted. */
const RECOUNT_AFTER_MS = 1000;

export interface MessageStoragePorts extends MessageWritePorts, Pick<ChatDao, 'loadChats'> {
  openAccountDb(did: Did): Promise<AccountDb>;
  daoLoadOlder(
    db: AccountDb,
    conversationId: string,
    oldest: ChatMessage,
    until?: MessageRowId,
  ): ReturnType<ChatDao['loadOlderMessages']>;
  resetAvatarDisplayCache(): void;
  loadAvatarDisplayCache(did: Did, db: AccountDb): Promise<unknown>;
  timedHydrate: typeof timedHydrate;
  markHydrateOffset(name: 'chatsReady'): void;
  resumeOutbox(): Promise<void>;
}

export type MessageStorage = ReturnType<typeof createMessageStorage>;

/** Connects the conversations in memory with their identity's database. */
export function createMessageStorage(state: MessageState, ports: MessageStoragePorts) {
  const { noteStored, ...writes } = createMessageWrites(state, ports);
  const { loadDeleted, ...deleted } = createDeletedMessages(writes.persistable);
  const olderLoads = createSharedRuns<void>();
  let lastLoad = 0;

  async function readChats(did: Did, isCurrent: () => boolean): Promise<Conversation[]> {
    const db = await ports.openAccountDb(did);
    if (isCurrent()) await ports.loadAvatarDisplayCache(did, db);
    await loadDeleted(db);
    const chats = await ports.timedHydrate('loadChats', () => ports.loadChats(db), describe);
    const whole = await Promise.all(chats.map((chat) => withAllWaiting(db, chat)));
    return whole.map(withStoredUnread).map(withoutTranslating);
  }

  /**
   * Loads all own texts that wait to be sent, because they get their final places in the chat in
   * the order in which they were written.
   */
  async function withAllWaiting(db: AccountDb, conversation: Conversation): Promise<Conversation> {
    const [oldest] = conversation.messages;
    if (!conversation.hasMore || !oldest || !isWaiting(oldest)) return conversation;
    const page = await ports.daoLoadOlder(db, conversation.id, oldest);
    return withAllWaiting(db, { ...prepend(page, conversation), unread: conversation.unread });
  }

  /**
   * Adds the stored conversations to memory. Also writes those that began while the database was
   * read, because they couldn't be written until now.
   */
  function takeOver(stored: readonly Conversation[]): void {
    const begun = state.conversations;
    noteStored(stored);
    state.conversations = joinBegun(stored, begun);
    state.loading = false;
    for (const { id, messages } of begun) {
      writes.persistConvNow(id);
      for (const message of messages) void writes.persistMsg(id, message, true);
    }
  }

  /**
   * Corrects the numbers of unread messages, in case the app ended before the last ones were saved.
   * This reads all unread messages, so it waits for what the user sees first: a push may have
   * started the app to show a notification.
   */
  async function recountLater(isCurrent: () => boolean): Promise<void> {
    await pause(RECOUNT_AFTER_MS);
    if (!isCurrent()) return;
    for (const { id } of state.conversations) writes.recountUnread(id);
  }

  async function readOlder(conversationId: string, until?: MessageRowId): Promise<void> {
    const find = () => conversationById(state, conversationId);
    const { hasMore, messages: [oldest] = [] } = find() ?? {};
    const db = state.ownerDid && ports.getAccountDb(state.ownerDid);
    if (!hasMore || !oldest || !db) return;

    const page = await ports.daoLoadOlder(db, conversationId, oldest, until);
    // While the page was read, the message after it may have been removed from memory. Adding the
    // page would leave a gap, so the page before the oldest message in memory is read instead.
    if (!messageById(find(), oldest.id)) return readOlder(conversationId, until);
    // This load no longer counts as running, because a screen that shows the new page may request
    // the next one at once.
    olderLoads.forget(conversationId);
    state.replace(conversationId, (conversation) => prepend(page, conversation));
    writes.recountUnread(conversationId);
    // Only the outbox knows whether these messages are still being sent.
    if (page.messages.some(({ status }) => status === 'sending')) {
      ports.resumeOutbox().catch(logFailure('[outbox] 恢复失败:'));
    }
  }

  return {
    ...writes,
    ...deleted,

    isPersistReady: (): boolean =>
      state.ownerDid !== null && !state.loading && ports.getAccountDb(state.ownerDid) !== null,

    /**
     * Never fails. Tries until the database can be read, another load begins or the user signs out.
     */
    async loadChatForDid(did: Did): Promise<void> {
      const load = ++lastLoad;
      const isCurrent = () => load === lastLoad && state.ownerDid === did;
      ports.resetAvatarDisplayCache();
      state.writeCollected();
      const begun = state.ownerDid === did && state.loading ? state.conversations : [];
      Object.assign(state, {
        ...{ loading: true, loaded: false, ownerDid: did },
        ...{ conversations: begun, activeConversationId: null },
      });
      state.emit();

      const stored = await readAccountData(() => readChats(did, isCurrent), isCurrent);
      if (!stored || !isCurrent()) return;
      state.loaded = true;
      takeOver(stored);
      state.emit();
      recountLater(isCurrent).catch(logFailure('[chat] unread messages not counted:'));
      ports.markHydrateOffset('chatsReady');
      ports.resumeOutbox().catch(logFailure('[outbox] 恢复失败:'));
    },

    /**
     * Loads the page before the oldest message in memory, or everything back to `until`. Never
     * fails.
     */
    loadOlderMessages: (conversationId: string, until?: MessageRowId): Promise<void> =>
      olderLoads.run(conversationId, () =>
        readOlder(conversationId, until).catch(logFailure('[chat] 加载更早失败:')),
      ),
  };
}

function prepend(
  page: Pick<Conversation, 'messages' | 'hasMore'>,
  conversation: Conversation,
): Conversation {
  const known = new Set(conversation.messages.map(({ id }) => id));
  const older = withoutTranslating(page).messages.filter(({ id }) => !known.has(id));
  const { unreadBefore = 0, lastReadTs = 0 } = conversation;
  return withUnread({
    ...conversation,
    messages: [...older, ...conversation.messages],
    hasMore: page.hasMore,
    unreadBefore: unreadBefore - unreadCountOf(older, lastReadTs),
  });
}

/**
 * Uses the stored number of unread messages until the database has counted those that aren't
 * loaded.
 */
function withStoredUnread(conversation: Conversation): Conversation {
  const loaded = unreadCountOf(conversation.messages, conversation.lastReadTs ?? 0);
  return withUnread({ ...conversation, unreadBefore: conversation.unread - loaded });
}

/**
 * Marks translations as failed that were running when the app ended, because they will never
 * finish.
 */
function withoutTranslating<T extends Pick<Conversation, 'messages'>>(page: T): T {
  if (page.messages.every(({ status }) => status !== 'translating')) return page;
  const messages = page.messages.map((message) =>
    message.status === 'translating' ? { ...message, status: 'translateFailed' as const } : message,
  );
  return { ...page, messages };
}

const describe = (chats: readonly Conversation[]): string =>
  `${chats.length}conv/${chats.reduce((sum, { messages }) => sum + messages.length, 0)}msg`;
