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

const NOT_READY_INTERVAL_MS = 10_000;
/** Each new message costs time for all that are in memory. */
const MOST_LOADED = 500;
const LEFT_LOADED = 100;

interface Write {
  conversationId: string;
  message: ChatMessage;
  /** Otherwise only the database is to have it. */
  isLoaded: boolean;
  /** Of the row that it replaces. */
  formerId?: MessageRowId;
  /** Since it failed. */
  isDeleted?: boolean;
  write(db: AccountDb, latest: ChatMessage): Promise<MessageRowId>;
}

export interface MessageWritePorts
  extends Pick<
    ChatDao,
    | 'upsertConversation'
    | 'upsertMessage'
    | 'updateMessages'
    | 'insertMessages'
    | 'replaceMessageRow'
    | 'deleteMessage'
    | 'countUnreadBefore'
    | 'unreadMentionsBefore'
  > {
  getAccountDb(did: Did): AccountDb | null;
  serverTimeNow(): number;
  pushLog(stage: string, level: DiagLevel, message: string, options?: DiagOptions): void;
}

/**
 * Writes what changes in memory, which is what people see:
 *
 *   changed ── at once, or with its merge batch ──> written
 *                 └── no space on the disk ── every 10 s, as it is by then ──┘
 *
 * Any other failure is logged, and memory stays as it is. Screens wait for nothing; whoever moves a
 * cursor on or clears the journal asks `isAllWritten` first.
 */
export function createMessageWrites(state: MessageState, ports: MessageWritePorts) {
  /** Every change makes a new conversation object. The value tells one write from a later one. */
  const written = new WeakMap<Conversation, object>();
  /** Conversations that have a row. Without it, none of their messages can have one. */
  const rows = new Set<string>();
  /** The new messages of a merge batch, by conversation. They are written in one go. */
  const merged = new Map<string, { db: AccountDb; messages: ChatMessage[] }>();
  /** Conversations of which memory alone has something, as it couldn't be written. */
  const unwritten = new Set<string>();
  /** Of those, what found no space on the disk. It is written as soon as there is some. */
  const crowdedOut = new Set<Write>();
  let writing: Promise<unknown> = Promise.resolve();
  const { recountUnread, forgetCount } = createUnreadRecount(state, {
    persistable,
    countUnreadBefore: ports.countUnreadBefore,
    unreadMentionsBefore: ports.unreadMentionsBefore,
  });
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

  /** For writing messages: their conversation has its row first. */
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
      const inserted = ports.insertMessages(db, id, messages).then((ids) => {
        noteIds(id, messages, ids);
        leaveNewest(id);
      });
      void follow(
        inserted,
        messages.map((message) => upsertOf(id, message, true, true)),
      );
    }
  }

  /** The database knows of ids that were used before and are in memory no more. */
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

  /** Also when there was none for the conversation, without which its messages fail in another way. */
  const hadNoSpace = ({ conversationId }: Write, error: unknown): boolean =>
    isDiskFull(error) || !rows.has(conversationId);

  /** Never fails. `writes` come again if there was no space for them. */
  function follow(written: Promise<void>, writes: readonly Write[]): Promise<void> {
    const end = written.catch((error) => {
      tellIfDiskFull(error);
      logWriteFailure(error);
      for (const write of writes) {
        unwritten.add(write.conversationId);
        if (!hadNoSpace(write, error)) continue;
        if (crowdedOut.size === 0) setTimeout(writeCrowdedOut, FULL_MS);
        crowdedOut.add(write);
      }
    });
    writing = Promise.all([writing, end]).then(() => {});
    return end;
  }

  /** One after the other, as they are by now, until there is no space again. */
  async function writeCrowdedOut(): Promise<void> {
    for (const write of crowdedOut) {
      const { conversationId, message, isLoaded, isDeleted } = write;
      const conversation = conversationById(state, conversationId);
      const latest = isLoaded ? messageById(conversation, message.id) : message;
      const row = conversation && latest && !isDeleted && rowFor(conversationId);
      try {
        if (row) await writeOne(row.db, write, latest);
      } catch (error) {
        logWriteFailure(error);
        if (hadNoSpace(write, error)) {
          // Last next time: there may be space for smaller ones.
          crowdedOut.delete(write);
          crowdedOut.add(write);
          return void setTimeout(writeCrowdedOut, FULL_MS);
        }
      }
      crowdedOut.delete(write);
    }
  }

  function deleteRow(db: AccountDb, conversationId: string, id: MessageRowId): void {
    const deleted = ports.deleteMessage(db, conversationId, id).catch((error) => {
      logWriteFailure(error);
      againIfDiskFull(error, () => persistable() === db && deleteRow(db, conversationId, id));
    });
    keepPageFor(deleted);
  }

  /**
   * After a long catch-up, or a look far back. Scrolling back brings the others, as after a start, so
   * the database must have them all. While more comes in, the last part does this.
   */
  function leaveNewest(name: string): void {
    if (merged.has(name) || unwritten.has(name)) return;
    const { id, messages } = conversationById(state, name) ?? { messages: [] };
    const isOpen = id === state.activeConversationId;
    const older = messages.length > MOST_LOADED ? messages.slice(0, -LEFT_LOADED) : [];
    // Texts that wait to be sent get their places in turn.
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
    /** Null while nothing can be written. */
    persistable,
    persistConvNow,
    recountUnread,
    leaveNewest,
    /** Waits for the end of a merge batch. */
    persistConv: (id: string): void => state.persistConversation(id),

    /** Resolves when it is written, or can't be. With `isNew` it may wait for the end of a merge batch. */
    async persistMsg(conversationId: string, message: ChatMessage, isNew?: boolean): Promise<void> {
      const { db, id } = rowFor(conversationId) ?? {};
      if (!db || !id) return;
      const isInMemory = isLoaded(id, message);
      if (!isInMemory) {
        // It has to be found in the database at once, and may be unread.
        forgetCount(id);
      } else if (isNew && state.isMerging) {
        const { messages } = merged.get(id) ?? { messages: [] };
        merged.set(id, { db, messages: [...messages, message] });
        return;
      }
      const write = upsertOf(id, message, isInMemory, isNew);
      await follow(writeOne(db, write), [write]);
    },

    /** For hundreds that change at once: one by one, what people write meanwhile would wait for them. */
    persistChanged(conversationId: string, messages: readonly ChatMessage[]): void {
      const { db, id } = rowFor(conversationId) ?? {};
      if (!db || !id) return;
      const writes = messages.map((message) => upsertOf(id, message, isLoaded(id, message)));
      void follow(ports.updateMessages(db, id, messages), writes);
    },

    persistReplacement(conversationId: string, formerId: MessageRowId, message: ChatMessage): void {
      const { db, id } = rowFor(conversationId) ?? {};
      if (!db || !id) return;
      const write: Write = {
        ...{ conversationId: id, message, isLoaded: isLoaded(id, message), formerId },
        write: (db, latest) => ports.replaceMessageRow(db, id, formerId, latest),
      };
      void follow(writeOne(db, write), [write]);
    },

    async isAllWritten(): Promise<boolean> {
      await writing;
      return crowdedOut.size === 0;
    },

    persistDelMsg(name: string, id: MessageRowId): void {
      const db = persistable();
      const { id: conversationId } = conversationById(state, name) ?? { id: name };
      if (db) deleteRow(db, conversationId, id);
      // Whatever has yet to be written would bring it back, as would the row that was to be replaced.
      const batch = merged.get(conversationId);
      if (batch) batch.messages = batch.messages.filter((message) => message.id !== id);
      for (const write of crowdedOut) {
        if (write.conversationId !== conversationId || write.message.id !== id) continue;
        write.isDeleted = true;
        if (db && write.formerId) deleteRow(db, conversationId, write.formerId);
      }
    },

    /** Whether the database holds, or is about to hold, just this. */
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
