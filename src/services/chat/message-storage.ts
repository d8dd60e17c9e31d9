import type { MessageState } from '@/core/message-state';
import type { timedHydrate } from '@/diagnostics/cold-start';
import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { createSharedRuns } from '@/lib/shared-runs';
import { conversationById } from '@/services/chat/messages/in-memory';
import type { AccountDb } from '@/state/db/create-account-db';
import type { ChatDao } from './chat-dao';
import type { ChatMessage, Conversation } from './chat-records';
import { createMessageWrites, type MessageWritePorts } from './tables/message-writes';
import { unreadCountOf, watermarkFor } from './unread';

/** Taken from the time in which a call has to ring. */
const HEADLESS_BUDGET_MS = 300;

export interface MessageStoragePorts
  extends MessageWritePorts,
    Pick<ChatDao, 'loadChats' | 'loadConversationShells'> {
  openAccountDb(did: Did): Promise<AccountDb>;
  daoLoadOlder(
    db: AccountDb,
    conversationId: string,
    oldest: ChatMessage,
  ): ReturnType<ChatDao['loadOlderMessages']>;
  resetAvatarDisplayCache(): void;
  loadAvatarDisplayCache(did: Did, db: AccountDb): Promise<unknown>;
  timedHydrate: typeof timedHydrate;
  markHydrateOffset(name: 'chatsReady'): void;
  resumeOutbox(): Promise<void>;
}

export type MessageStorage = ReturnType<typeof createMessageStorage>;

/** Ties the conversations in memory to the database of the identity whose they are. */
export function createMessageStorage(state: MessageState, ports: MessageStoragePorts) {
  const { noteStored, ...writes } = createMessageWrites(state, ports);
  const olderLoads = createSharedRuns<void>();
  let lastLoad = 0;
  /** The conversations for a start without a screen. */
  let preparing = Promise.resolve();

  async function readChats(did: Did, isCurrent: () => boolean): Promise<void> {
    const db = await ports.openAccountDb(did);
    if (isCurrent()) await ports.loadAvatarDisplayCache(did, db);
    const chats = await ports.timedHydrate('loadChats', () => ports.loadChats(db), describe);
    if (!isCurrent()) return;
    const stored = chats.map(withWatermark).map(withUnreadCount).map(withoutTranslating);
    // A quick user may have begun one while the database was opened.
    const begun = state.conversations;
    const kept = stored.map((conversation) => withBegunId(conversation, begun));
    const added = begun.filter((entry) => !stored.some((other) => isSameChat(entry, other)));
    noteStored(kept);
    state.conversations = [...added, ...kept];
  }

  /** What couldn't be written before the database was read. */
  function writeBegun(): void {
    for (const conversation of state.conversations) {
      if (writes.hasConversationWrite(conversation)) continue;
      writes.persistConvNow(conversation.id);
      for (const message of conversation.messages) void writes.persistMsg(conversation.id, message);
    }
  }

  /** Nothing counts as ready meanwhile, or what comes in would start its conversation anew. */
  async function readShells(did: Did): Promise<void> {
    const begun = ports.serverTimeNow();
    const load = ++lastLoad;
    Object.assign(state, { ownerDid: did, loading: true });
    const shells = await ports
      .openAccountDb(did)
      .then(ports.loadConversationShells)
      .catch(logFailure('[chat] headless 存储准备失败(消息可能只在内存):'));
    if (load !== lastLoad || state.ownerDid !== did) return;
    state.loading = false;
    if (!shells) return;
    state.conversations = shells;
    noteStored(shells);
    state.emit();
    reportHeadless(shells.length, ports.serverTimeNow() - begun);
  }

  async function readOlder(conversationId: string): Promise<void> {
    const find = () => conversationById(state, conversationId);
    const { hasMore, messages: [oldest] = [] } = find() ?? {};
    const db = state.ownerDid && ports.getAccountDb(state.ownerDid);
    if (!hasMore || !oldest || !db) return;

    const page = await ports.daoLoadOlder(db, conversationId, oldest);
    if (!find()) return;
    state.replace(conversationId, (conversation) => prepend(page, conversation));
    // Of those, the outbox knows whether anybody still does it.
    if (page.messages.some(({ status }) => status === 'sending')) {
      ports.resumeOutbox().catch(logFailure('[outbox] 恢复失败:'));
    }
  }

  return {
    ...writes,

    isPersistReady: (): boolean =>
      state.ownerDid !== null && !state.loading && ports.getAccountDb(state.ownerDid) !== null,

    /** Never fails: without a database there are no conversations. */
    async loadChatForDid(did: Did): Promise<void> {
      const load = ++lastLoad;
      const isCurrent = () => load === lastLoad && state.ownerDid === did;
      ports.resetAvatarDisplayCache();
      Object.assign(state, {
        ...{ loading: true, loaded: false, ownerDid: did },
        ...{ conversations: [], activeConversationId: null },
      });
      state.emit();

      await readChats(did, isCurrent).catch(logFailure('[chat] 加载失败:'));
      if (!isCurrent()) return;
      state.loading = false;
      state.loaded = true;
      writeBegun();
      state.emit();
      ports.markHydrateOffset('chatsReady');
      ports.resumeOutbox().catch(logFailure('[outbox] 恢复失败:'));
    },

    /** Enough to take in a message or a call while there is no screen. Never fails. */
    prepareChatStorageForHeadless(did: Did): Promise<void> {
      if (state.ownerDid === null) preparing = readShells(did);
      return preparing;
    },

    /** One page. Never fails. */
    loadOlderMessages: (conversationId: string): Promise<void> =>
      olderLoads.run(conversationId, () =>
        readOlder(conversationId).catch(logFailure('[chat] 加载更早失败:')),
      ),
  };
}

const isSameChat = (a: Conversation, b: Conversation): boolean =>
  a.did === b.did && a.groupId === b.groupId;

/**
 * Only the id of the begun one matters: no screen sends before the chats are read, and what was
 * received meanwhile stays in the inbound journal, which brings it again.
 */
function withBegunId(stored: Conversation, begun: readonly Conversation[]): Conversation {
  const twin = begun.find((entry) => isSameChat(entry, stored));
  return twin ? { ...stored, begunAs: twin.id } : stored;
}

function prepend(
  page: Pick<Conversation, 'messages' | 'hasMore'>,
  conversation: Conversation,
): Conversation {
  const known = new Set(conversation.messages.map(({ id }) => id));
  const older = withoutTranslating(page).messages.filter(({ id }) => !known.has(id));
  return { ...conversation, messages: [...older, ...conversation.messages], hasMore: page.hasMore };
}

/** Conversations from before there were watermarks have been read. */
const withWatermark = (conversation: Conversation): Conversation =>
  conversation.lastReadTs || conversation.unread || conversation.messages.length === 0
    ? conversation
    : { ...conversation, lastReadTs: watermarkFor(conversation.messages) };

function withUnreadCount(conversation: Conversation): Conversation {
  const unread = unreadCountOf(conversation.messages, conversation.lastReadTs ?? 0);
  return unread === conversation.unread ? conversation : { ...conversation, unread };
}

/** Whoever was translating when the app ended is not coming back. */
function withoutTranslating<T extends Pick<Conversation, 'messages'>>(page: T): T {
  if (page.messages.every(({ status }) => status !== 'translating')) return page;
  const messages = page.messages.map((message) =>
    message.status === 'translating' ? { ...message, status: 'translateFailed' as const } : message,
  );
  return { ...page, messages };
}

const describe = (chats: readonly Conversation[]): string =>
  `${chats.length}conv/${chats.reduce((sum, { messages }) => sum + messages.length, 0)}msg`;

function reportHeadless(count: number, ms: number): void {
  console.log(`[chat] headless 存储就绪:${count} 个会话,用时 ${ms}ms`);
  if (ms > HEADLESS_BUDGET_MS) {
    console.warn(
      `[chat] headless 存储准备用了 ${ms}ms,超过 ${HEADLESS_BUDGET_MS}ms 预算;这段时间占用来电响铃,可能接不通`,
    );
  }
}
