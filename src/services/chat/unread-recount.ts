import type { MessageState } from '@/core/message-state';
import { logFailure } from '@/lib/errors';
import { conversationById } from '@/services/chat/messages/in-memory';
import type { AccountDb } from '@/state/db/create-account-db';
import { countUnreadBefore, unreadMentionsBefore } from './chat-dao';
import { orderOf } from './message-order';
import { mayHideUnread, withUnread } from './unread';

/**
 * Keeps the number of unread messages correct. Those in memory are counted there, and older ones by
 * the database.
 */
export function createUnreadRecount(
  state: MessageState,
  /** Returns the identity's database, or null while it can't be used. */
  persistable: () => AccountDb | null,
) {
  /**
   * What the last count of each conversation was based on: its oldest message in memory and the
   * read position.
   */
  const counted = new Map<string, string>();

  async function recount(id: string): Promise<void> {
    const db = persistable();
    const conversation = conversationById(state, id);
    const oldest = conversation?.messages[0];
    if (!db || !oldest || !mayHideUnread(conversation)) return;

    const { lastReadTs = 0 } = conversation;
    const subject = `${oldest.id} ${lastReadTs}`;
    if (counted.get(id) === subject) return;
    counted.set(id, subject);
    const place = [db, id, orderOf(oldest), lastReadTs] as const;
    const unreadBefore = await countUnreadBefore(...place);
    const isGroup = !conversation.did && unreadBefore > 0;
    const mentionsBefore = isGroup ? await unreadMentionsBefore(...place) : [];
    const current = conversationById(state, id);
    // If the messages or the read position have changed in the meantime, another count is running
    // or will follow.
    if (!current || counted.get(id) !== subject) return;
    const isSame = (current.unreadBefore ?? 0) === unreadBefore;
    if (isSame && mentionsBefore.length === 0 && !current.mentionsBefore?.length) return;
    state.replace(id, (entry) => withUnread({ ...entry, unreadBefore, mentionsBefore }));
    state.persistConversation(id);
  }

  return {
    /**
     * Counts the conversation's unread messages that aren't in memory. Call this after every change
     * of its messages or its read position. The database is only asked if the number may have
     * changed.
     */
    recountUnread: (id: string): void =>
      void recount(id).catch((error) => {
        counted.delete(id);
        logFailure('[chat] 未读数没能重算:')(error);
      }),

    /**
     * Makes the next recount ask the database. To be called when a message is written that isn't in
     * memory.
     */
    forgetCount: (id: string): void => void counted.delete(id),
  };
}
