import type { MessageState } from '@/core/message-state';
import type { DiagLevel, DiagOptions } from '@/diagnostics/create-push-diag-log';
import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { keepPageFor } from '@/platform/keep-page';
import type { ChatDao } from '@/services/chat/chat-dao';
import type { ChatMessage, Conversation, MessageRowId } from '@/services/chat/chat-records';
import { isWaiting } from '@/services/chat/message-order';
import { conversationById, messageById, replaceMessage } from '@/services/chat/messages/in-memory';
import { unreadCountOf, withUnread } from '@/services/chat/unread';
import { createUnreadRecount } from '@/services/chat/unread-recount';
import type { AccountDb } from '@/state/db/create-account-db';
import { againIfDiskFull, FULL_MS, isDiskFull, tellIfDiskFull } from './disk-full';
import { setTextAside } from './set-aside-texts';

const NOT_READY_INTERVAL_MS = 10_000;
/**
 * If a closed conversation has more messages than this in memory, only the newest `LEFT_LOADED`
 * stay. Each new message takes time in proportion to their number.
 */
const MOST_LOADED = 500;
const LEFT_LOADED = 100;

interface Write {
  conversationId: string;
  message: ChatMessage;
  /** Whether the message was in memory. If not, it is written to the database only. */
  isLoaded: boolean;
  /** The id of the row that this message replaces. */
  formerId?: MessageRowId;
  /** Whether the message was deleted while this write waited to be repeated. */
  isDeleted?: boolean;
  write(db: AccountDb, latest: ChatMessage): Promise<MessageRowId>;
}

export interface MessageWritePorts
  extends Pick<
    ChatDao,
    | 'upsertConversation'
    | 'upsertMessage'
    | 'upsertMessages'
    | 'replaceMessageRow'
    | 'deleteMessage'
  > {
  getAccountDb(did: Did): AccountDb | null;
  serverTimeNow(): number;
  pushLog(stage: string, level: DiagLevel, message: string, options?: DiagOptions): void;
}

/**
 * Writes every change in memory to the database:
 *
 *   changed ── at once, or with other received messages ───> written
 *                 └── disk full ── every 10 s, in its newest version ──┘
 *
 * After any other failure, messages that were written together are tried once more, each alone. If
 * that fails too, the change stays in memory only. Screens don't wait for writes. Before received
 * messages are removed from the journal, or count as fetched, `isAllWritten` must be asked.
 */
export function createMessageWrites(state: MessageState, ports: MessageWritePorts) {
  /**
   * The versions of conversations that are in the database or being written to it. Every change
   * makes a new conversation object. The value identifies the write, so that a failed one doesn't
   * remove the entry of a later one.
   */
  const written = new WeakMap<Conversation, object>();
  /**
   * Conversations that have a row in the database. Messages can only be written if their
   * conversation has one.
   */
  const rows = new Set<string>();
  /**
   * Received messages that are written a little later, all of a conversation at once. The keys are
   * conversations.
   */
  const merged = new Map<string, { db: AccountDb; messages: ChatMessage[] }>();
  /**
   * Conversations in which a write has failed. Their older messages stay in memory, because some
   * may be missing in the database.
   */
  const unwritten = new Set<string>();
  /**
   * Failed writes that are tried again. Either the disk was full, or the message was part of a
   * batch, which fails as a whole if one of its messages can't be written.
   */
  const toRepeat = new Set<Write>();
  let writing: Promise<unknown> = Promise.resolve();
  const { recountUnread, forgetCount } = createUnreadRecount(state, persistable);
  let complainedAt = Number.NEGATIVE_INFINITY;

  function persistable(): AccountDb | null {
    const { ownerDid, loading } = state;
    if (ownerDid && !loading) return ports.getAccountDb(ownerDid);

    const now = ports.serverTimeNow();
    if (now - complainedAt > NOT_READY_INTERVAL_MS) {
      complainedAt = now;
      const text =
        'storage not ready; not persisting (message lives only in memory and dies with the process)';
      const ctx = { owner: ownerDid ? 'set' : 'null', loading: `${loading}` };
      ports.pushLog('receive', 'warn', text, { ctx });
    }
    return null;
  }

  function persistConvNow(name: string): void {
    const db = persistable();
    const conversation = conversationById(state, name);
    if (!db || !conversation) return;
    const { id } = conversation;

    const write = {};
    written.set(conversation, write);
    rows.add(id);
    ports.upsertConversation(db, conversation, ports.serverTimeNow()).catch((error) => {
      if (written.get(conversation) === write) written.delete(conversation);
      rows.delete(id);
      logWriteFailure(error);
    });
    recountUnread(id);
  }

  /** Makes sure that the conversation has a row, which its messages need. */
  function rowFor(name: string): { db: AccountDb; id: string } | null {
    const db = persistable();
    const { id } = conversationById(state, name) ?? { id: name };
    if (db && !rows.has(id)) persistConvNow(id);
    return db && { db, id };
  }

  const upsertOf = (
    conversationId: string,
    message: ChatMessage,
    isLoaded: boolean,
    isNew?: boolean,
  ): Write => ({
    ...{ conversationId, message, isLoaded },
    write: (db, latest) => ports.upsertMessage(db, conversationId, latest, isNew),
  });

  function persistMerged(isDue: (conversationId: string) => boolean): void {
    for (const [id, { db, messages }] of merged) {
      if (!isDue(id)) continue;
      merged.delete(id);
      void writeTogether(db, id, messages, true).then(() => leaveNewest(id));
    }
  }

  /** Writes messages of one conversation in a single transaction. Never fails. */
  function writeTogether(
    db: AccountDb,
    id: string,
    messages: readonly ChatMessage[],
    isNew = false,
  ): Promise<void> {
    const written = ports.upsertMessages(db, id, messages, isNew);
    return settleWrites(
      written.then((ids) => noteIds(id, messages, ids)),
      messages.map((each) => upsertOf(id, each, isNew || isLoaded(id, each), isNew)),
    );
  }

  /**
   * Gives the messages in memory the ids under which the database has saved them. The database
   * changes an id that another message already has.
   */
  function noteIds(
    conversationId: string,
    messages: readonly ChatMessage[],
    ids: readonly MessageRowId[],
  ): void {
    for (const [place, { id: former }] of messages.entries()) {
      const id = ids[place];
      if (!id || id === former) continue;
      const written = messageById(conversationById(state, conversationId), former);
      if (written) replaceMessage(state, conversationId, former, { ...written, id });
    }
  }

  async function writeOne(db: AccountDb, write: Write, message = write.message): Promise<void> {
    noteIds(write.conversationId, [message], [await write.write(db, message)]);
  }

  /**
   * Whether a write failed because the disk was full. Also true if the conversation itself has no
   * row for that reason: its messages then fail with another error.
   */
  const hadNoSpace = ({ conversationId }: Write, error: unknown): boolean =>
    isDiskFull(error) || !rows.has(conversationId);

  /**
   * Waits until the writes have ended, and never fails. Failed ones are repeated if they may
   * succeed later.
   */
  function settleWrites(written: Promise<void>, writes: readonly Write[]): Promise<void> {
    const end = written.catch((error) => {
      tellIfDiskFull(error);
      logWriteFailure(error);
      for (const write of writes) {
        unwritten.add(write.conversationId);
        // If several messages were written together, one of them may be the reason why all have
        // failed, so each is tried again alone. A single one is only tried again if the disk was
        // full.
        if (writes.length === 1 && !hadNoSpace(write, error)) continue;
        if (toRepeat.size === 0) setTimeout(repeatFailed, FULL_MS);
        toRepeat.add(write);
      }
    });
    writing = Promise.all([writing, end]).then(() => {});
    return end;
  }

  /**
   * Repeats the failed writes one after another, with the newest versions of the messages. If the
   * disk is still full, it tries the rest again after a pause.
   */
  async function repeatFailed(): Promise<void> {
    for (const write of toRepeat) {
      const { conversationId, message, isLoaded, isDeleted } = write;
      const conversation = conversationById(state, conversationId);
      const latest = isLoaded ? messageById(conversation, message.id) : message;
      const row = conversation && latest && !isDeleted && rowFor(conversationId);
      try {
        if (row) await writeOne(row.db, write, latest);
      } catch (error) {
        logWriteFailure(error);
        if (hadNoSpace(write, error)) {
          // The failed write goes to the end, because smaller ones may still fit on the disk.
          toRepeat.delete(write);
          toRepeat.add(write);
          return void setTimeout(repeatFailed, FULL_MS);
        }
      }
      toRepeat.delete(write);
    }
  }

  function deleteRow(
    db: AccountDb,
    conversationId: string,
    id: MessageRowId,
    setAside?: ChatMessage,
  ): void {
    const deletion = setAside
      ? setTextAside(db, conversationId, setAside)
      : ports.deleteMessage(db, conversationId, id);
    const deleted = deletion.catch((error) => {
      logWriteFailure(error);
      againIfDiskFull(
        error,
        () => persistable() === db && deleteRow(db, conversationId, id, setAside),
      );
    });
    keepPageFor(deleted);
  }

  /**
   * Keeps only the newest messages in memory, after many have arrived or the user has scrolled far
   * back. Scrolling back loads the others again, so the database must have all of them. While a
   * batch of new messages is still arriving, nothing happens: its last write calls this again.
   */
  function leaveNewest(name: string): void {
    if (merged.has(name) || unwritten.has(name)) return;
    const { id, messages } = conversationById(state, name) ?? { messages: [] };
    const isOpen = id === state.activeConversationId;
    const older = messages.length > MOST_LOADED ? messages.slice(0, -LEFT_LOADED) : [];
    // The older messages stay in memory while one of them is a text that the user wrote and that
    // isn't sent yet. It must get its final position before any later text is sent, and `takeClock`
    // finds it only in memory.
    if (!id || isOpen || older.length === 0 || older.some(isWaiting)) return;
    state.replace(id, (conversation) => {
      const { unreadBefore = 0, lastReadTs = 0 } = conversation;
      return withUnread({
        ...conversation,
        messages: messages.slice(-LEFT_LOADED),
        hasMore: true,
        unreadBefore: unreadBefore + unreadCountOf(older, lastReadTs),
      });
    });
    recountUnread(id);
  }

  const isLoaded = (conversationId: string, { id }: ChatMessage): boolean =>
    messageById(conversationById(state, conversationId), id) !== undefined;

  state.bindPersistence(persistConvNow, persistMerged);

  return {
    /** The identity's database, or null while it can't be written. */
    persistable,
    persistConvNow,
    recountUnread,
    leaveNewest,
    /**
     * Writes the conversation. While many messages arrive in a row, this happens a little later.
     */
    persistConv: (id: string): void => state.persistConversation(id),

    /**
     * Resolves when the message is written, or when writing has failed. With `isNew`, it may
     * resolve earlier: messages that arrive in a row are written together later.
     */
    async persistMsg(conversationId: string, message: ChatMessage, isNew?: boolean): Promise<void> {
      const { db, id } = rowFor(conversationId) ?? {};
      if (!db || !id) return;
      const isInMemory = isLoaded(id, message);
      if (!isInMemory) {
        // The message isn't in memory, so writing it can change the number of unread messages that
        // the database has counted.
        forgetCount(id);
      } else if (isNew && state.isCollecting) {
        const { messages } = merged.get(id) ?? { messages: [] };
        merged.set(id, { db, messages: [...messages, message] });
        return;
      }
      const write = upsertOf(id, message, isInMemory, isNew);
      await settleWrites(writeOne(db, write), [write]);
    },

    /**
     * Writes many changed messages together. One by one, they would hold up what the user writes in
     * the meantime.
     */
    persistChanged(conversationId: string, messages: readonly ChatMessage[]): void {
      const { db, id } = rowFor(conversationId) ?? {};
      if (!db || !id) return;
      void writeTogether(db, id, messages);
    },

    persistReplacement(conversationId: string, formerId: MessageRowId, message: ChatMessage): void {
      const { db, id } = rowFor(conversationId) ?? {};
      if (!db || !id) return;
      const write: Write = {
        ...{ conversationId: id, message, isLoaded: isLoaded(id, message), formerId },
        write: (db, latest) => ports.replaceMessageRow(db, id, formerId, latest),
      };
      void settleWrites(writeOne(db, write), [write]);
    },

    async isAllWritten(): Promise<boolean> {
      await writing;
      return toRepeat.size === 0;
    },

    /**
     * Deletes a message from the database. One that is passed as `setAside` is only moved out of
     * the conversation, so that it can return later.
     */
    persistDelMsg(name: string, id: MessageRowId, setAside?: ChatMessage): void {
      const db = persistable();
      const { id: conversationId } = conversationById(state, name) ?? { id: name };
      if (db) deleteRow(db, conversationId, id, setAside);
      // Cancels pending writes of the deleted message, which would store it again. If one was about
      // to give the message its final id, the row with the former id is deleted here.
      const batch = merged.get(conversationId);
      if (batch) batch.messages = batch.messages.filter((message) => message.id !== id);
      for (const write of toRepeat) {
        if (write.conversationId !== conversationId || write.message.id !== id) continue;
        write.isDeleted = true;
        if (db && write.formerId) deleteRow(db, conversationId, write.formerId);
      }
    },

    /** Whether exactly this version of the conversation is written or being written. */
    hasConversationWrite: (conversation: Conversation): boolean => written.has(conversation),

    noteStored(conversations: readonly Conversation[]): void {
      for (const conversation of conversations) {
        written.set(conversation, {});
        rows.add(conversation.id);
        forgetCount(conversation.id);
      }
    },
  };
}

const logWriteFailure = logFailure('[chat] 写库失败:');
