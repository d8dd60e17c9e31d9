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
  /** The identity's database, or null while it can't be written. */
  persistable(): AccountDb | null;
  /** Stops uploading the media of these messages, and deletes the local copies made for sending. */
  discardMediaSources(id: string, messages: readonly ChatMessage[], owner: Did | null): void;
  /** Deletes the files that deleted messages have left on this device. */
  removeDeletedCopies(db: AccountDb, owner: Did): Promise<void>;
  stopConversationFileSends(owner: Did | null, id: string): void;
  /**
   * Remembers deleted group messages. If the app ends before it has stored how far the group's
   * messages were fetched, they are fetched again, and must not reappear.
   */
  noteDeleted(messages: readonly ChatMessage[]): void;
  /** Withdraws the conversation's notifications. */
  clearNotifications(sessionId: string): Promise<void>;
  /**
   * Lets `use` work with the database of any identity on this device, not only of the current one.
   */
  withOtherAccountDb(did: Did, use: (db: AccountDb) => Promise<void>): Promise<unknown>;
}

type CatchUp = (conversation: Conversation) => Promise<unknown>;

export function createConversationRemoval(
  state: MessageState,
  ports: ConversationRemovalPorts,
  sessionIdOf: (conversation: Conversation) => string | null,
) {
  /**
   * The conversations that are being removed, by the ids that they have on all of the user's
   * devices. Null stands for one without such an id.
   */
  const beingRemoved = new Set<string | null>();
  let catchUp: CatchUp | null = null;

  /**
   * Fetches the conversation's newest messages, so that the next fetch begins after them. Otherwise
   * deleted messages that had arrived live would come back.
   */
  const advanceCursorPastLatest = async (conversation: Conversation): Promise<void> => {
    await catchUp?.(conversation);
  };

  /**
   * Returns the time before which messages are removed, or undefined if the conversation is
   * removed, too. Messages that were written after the user chose to remove it, at `removedAt`,
   * stay.
   */
  function newBeginning(conversation: Conversation, removedAt: number): number | undefined {
    const written = conversation.messages.filter(
      ({ system, meeting, ts }) => !system && !meeting && ts >= removedAt,
    );
    const sessionId = sessionIdOf(conversation);
    if (sessionId && written.some(({ fromMe }) => !fromMe)) {
      ports.prefs.reviveConversation(sessionId);
    }
    if (written.length > 0) return Math.min(...written.map(({ ts }) => ts));
    // The conversation of a group stays while the user is a member, because nothing else shows the
    // group's name or leads to it.
    const isMember = ports.allMyGroups().some(({ groupId }) => groupId === conversation.groupId);
    const isOpen = state.activeConversationId === conversation.id;
    return isMember || isOpen ? serverTimeNow() : undefined;
  }

  /**
   * With `since`, the conversation keeps its messages from that time on. Otherwise it is removed.
   */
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
    // With `since`, the conversation stays. Its saved row may still hold the preview of a removed
    // message.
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

  /**
   * Deletes the conversation's messages first, because the app may end before the rest is done.
   * Then fetches the newest messages, so that no later fetch brings deleted ones back. Of the
   * fetched messages, those from before the removal are deleted, too.
   */
  async function remove(conversation: Conversation, owner: Did | null, db: AccountDb | null) {
    const { id } = conversation;
    const removedAt = serverTimeNow();
    // Messages from before `end` are deleted. It lies after all present ones, even if the clock was
    // set back.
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

    /** Returns whether the conversation was empty, also in the database, and so was removed. */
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
