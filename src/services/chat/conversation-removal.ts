import type { MessageState } from '@/core/message-state';
import { serverTimeNow } from '@/core/server-clock';
import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { keepPageFor } from '@/platform/keep-page';
import { conversationById } from '@/services/chat/messages/in-memory';
import type { AccountDb } from '@/state/db/create-account-db';
import type { ChatDao } from './chat-dao';
import type { ChatMessage, Conversation } from './chat-records';
import type { ConversationPrefsPorts } from './conversation-prefs';
import { againIfDiskFull } from './tables/disk-full';
import { withUnread } from './unread';

export interface ConversationRemovalPorts
  extends Pick<ChatDao, 'conversationHasMessages' | 'deleteConversation'>,
    Pick<ConversationPrefsPorts, 'prefs' | 'allMyGroups'> {
  /** Null while nothing can be written. */
  persistable(): AccountDb | null;
  /** Deletes the local copies of what was to be sent. */
  discardMediaSources(id: string, messages: readonly ChatMessage[], owner: Did | null): void;
  /** Deletes whatever deleted messages have left on this device. */
  removeDeletedCopies(db: AccountDb, owner: Did): Promise<void>;
  stopConversationFileSends(owner: Did | null, id: string): void;
  /** For when the app ends before the cursor has passed what is here. */
  noteDeleted(messages: readonly ChatMessage[]): void;
  /** Takes away what tells of its messages outside the app. */
  clearNotifications(sessionId: string): Promise<void>;
  /** Also of an identity that is not the current one any more. */
  withOtherAccountDb(did: Did, use: (db: AccountDb) => Promise<void>): Promise<unknown>;
}

type CatchUp = (conversation: Conversation) => Promise<unknown>;

export function createConversationRemoval(
  state: MessageState,
  ports: ConversationRemovalPorts,
  sessionIdOf: (conversation: Conversation) => string | null,
) {
  /** By session id. */
  const beingRemoved = new Set<string | null>();
  let catchUp: CatchUp | null = null;

  /** Otherwise the stored messages would all come back with the next pull. */
  const advanceCursorPastLatest = async (conversation: Conversation): Promise<void> => {
    await catchUp?.(conversation);
  };

  /** Without a connection the removal takes its time, and somebody may have begun to write again. */
  function newBeginning(conversation: Conversation, removedAt: number): number | undefined {
    const written = conversation.messages.filter(
      ({ system, meeting, ts }) => !system && !meeting && ts >= removedAt,
    );
    const sessionId = sessionIdOf(conversation);
    if (sessionId && written.some(({ fromMe }) => !fromMe)) {
      ports.prefs.reviveConversation(sessionId);
    }
    if (written.length > 0) return Math.min(...written.map(({ ts }) => ts));
    // Nothing else has its name, or leads into it. Whoever leaves a group is no member any more.
    const isMember = ports.allMyGroups().some(({ groupId }) => groupId === conversation.groupId);
    const isOpen = state.activeConversationId === conversation.id;
    return isMember || isOpen ? serverTimeNow() : undefined;
  }

  /** With `since` the conversation goes on from then. */
  function removeFromMemory({ id, messages }: Conversation, owner: Did | null, since?: number) {
    const isOver = ({ ts }: ChatMessage) => since === undefined || ts < since;
    ports.discardMediaSources(id, messages.filter(isOver), owner);
    state.conversations = state.conversations.flatMap((entry) => {
      if (entry.id !== id) return entry;
      if (since === undefined) return [];
      const left = entry.messages.filter((message) => !isOver(message));
      return withUnread({ ...entry, messages: left, hasMore: false, unreadBefore: 0 });
    });
    state.emit();
    // Its row has the last text, too.
    if (since !== undefined) state.persistConversation(id);
  }

  async function removeFromDatabase(id: string, owner: Did, since?: number): Promise<void> {
    await ports
      .withOtherAccountDb(owner, async (own) => {
        await ports.deleteConversation(own, id, since);
        await ports.removeDeletedCopies(own, owner);
      })
      .catch((error) => {
        logFailure('[chat] 写库失败:')(error);
        againIfDiskFull(error, () => removeFromDatabase(id, owner, since));
      });
  }

  /** What is here goes at once, as the app may end before the pull does; then what that has brought. */
  async function remove(conversation: Conversation, owner: Did | null, db: AccountDb | null) {
    const { id } = conversation;
    const removedAt = serverTimeNow();
    // Beyond all that is here, also if a clock was set back.
    const end = Math.max(removedAt, ...conversation.messages.map(({ ts }) => ts + 1));
    removeFromMemory(conversation, owner, end);
    if (db && owner) keepPageFor(removeFromDatabase(id, owner, end));
    await advanceCursorPastLatest(conversation).catch(
      logFailure('[chat] 删除前追平游标失败(重启后可能重现最近几条):'),
    );
    let since: number | undefined;
    const left = conversationById(state, id);
    if (left && state.ownerDid === owner && ports.persistable() === db) {
      since = newBeginning(left, removedAt);
      removeFromMemory(left, owner, since);
    }
    if (db && owner) await removeFromDatabase(id, owner, since);
  }

  function removeConversation(id: string): void {
    const conversation = conversationById(state, id);
    if (!conversation) return;
    const { ownerDid } = state;
    const db = ports.persistable();
    ports.stopConversationFileSends(ownerDid, id);
    if (conversation.groupId) ports.noteDeleted(conversation.messages);
    const sessionId = sessionIdOf(conversation);
    beingRemoved.add(sessionId);
    if (sessionId) ports.clearNotifications(sessionId).catch(logFailure('[push] 撤回通知失败:'));
    if (state.activeConversationId === id) state.activeConversationId = null;
    void remove(conversation, ownerDid, db).finally(() => beingRemoved.delete(sessionId));
  }

  return {
    removeConversation,
    advanceCursorPastLatest,
    isBeingRemoved: (sessionId: string): boolean => beingRemoved.has(sessionId),

    setCatchUpBeforeDelete(hook: CatchUp | null): void {
      catchUp = hook;
    },

    /** Whether it was empty, also in the database. */
    async removeGroupConversationIfEmpty(groupId: string): Promise<boolean> {
      const findEmpty = () =>
        state.conversations.find(
          (entry) => entry.groupId === groupId && entry.messages.length === 0 && !entry.hasMore,
        );
      const conversation = findEmpty();
      const db = ports.persistable();
      if (!conversation || !db) return false;
      if (await ports.conversationHasMessages(db, conversation.id)) return false;
      if (findEmpty()?.id !== conversation.id) return false;
      removeConversation(conversation.id);
      return true;
    },
  };
}
