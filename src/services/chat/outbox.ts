import { serverTimeNow } from '@/core/server-clock';
import { logFailure } from '@/lib/errors';
import { keepPageFor } from '@/platform/keep-page';
import { isNetworkAway } from '@/services/runtime/watch-return';
import type { AccountDb } from '@/state/db/create-account-db';
import type { ChatMessage, Conversation, MessageRowId } from './chat-records';
import { isMediaPayload } from './codecs/media-frame';
import { MADE_HERE } from './message-order';
import { isSequenceNumber } from './message-payload';
import type { OutboxDao, OutboxRow } from './outbox-dao';
import {
  backoffMs,
  canRetry,
  encodeOutboxPayload,
  isAwaitingGroupKey,
  isPermanentFailure,
  isTooEarly,
  KEY_WAIT_CAP_MS,
  KEY_WAIT_POLL_MS,
  mayRetryWhileInFlight,
  OUTBOX_TICK_MS,
  offlineWaitMs,
  senderWaitMs,
} from './outbox-policy';
import { OutboxWakeups } from './outbox-wakeups';

const MAX_ROWS_A_TICK = 50;
const INTERRUPTED = '上次未发送完成,点按重发';

export interface OutboxStore {
  /** The identity's database, or null while it can't be written. */
  current(): AccountDb | null;
  enqueue: OutboxDao['enqueueOutbox'];
  remove: OutboxDao['removeOutbox'];
  rememberSeq: OutboxDao['rememberOutboxSeq'];
  holdInfo: OutboxDao['outboxHoldInfoOf'];
  hold: OutboxDao['holdOutbox'];
  bump: OutboxDao['bumpOutbox'];
  due: OutboxDao['dueOutbox'];
  ids: OutboxDao['outboxIds'];
}

export interface OutboxChat {
  conversations(): readonly Conversation[];
  conversationIdForGroup(groupId: string): string | undefined;
  /** Whether the phone reports that it has no network. */
  isOffline(): boolean;
  markFailed(conversationId: string, id: MessageRowId, reason: string): void;
  /** Sends the text again, and afterwards calls the outbox's `done` or `fail`. */
  resend(conversationId: string, id: MessageRowId, seq?: number): void;
}

/**
 * Messages with media are sent by other code, but earlier versions of the app put them into the
 * outbox too. The outbox removes such a message, and keeps its sequence number in the chat, so that
 * the next attempt to send it uses the same number.
 */
export interface OutboxMedia {
  message(conversationId: string, id: MessageRowId): ChatMessage | undefined;
  persistSequence(
    db: AccountDb,
    conversationId: string,
    message: ChatMessage,
    seq: number,
  ): Promise<void>;
  applySequence(conversationId: string, id: MessageRowId, seq: number): void;
  inFlight(conversationId: string, id: MessageRowId): boolean;
  stopAll(): void;
}

export type Outbox = ReturnType<typeof createOutbox>;

/**
 * Sends own texts again until that succeeds or another attempt makes no sense:
 *
 *   first try ──fails──> 1 s ──> 4 s ──> 15 s ──> 60 s ──> 300 s ──fails──> given up
 *
 * All waiting texts are tried at once if the user returns to the app or the connection is back, and
 * those of one chat if another text is sent there or its group's key arrives. These early tries
 * aren't counted, nor are tries without a network.
 */
export function createOutbox(store: OutboxStore, chat: OutboxChat, media: OutboxMedia) {
  /**
   * Messages that are being sent, with the time of the start. Each one stays until `done` or `fail`
   * is called.
   */
  const inFlight = new Map<MessageRowId, number>();
  /**
   * For each text that is sent earlier than planned: when its planned attempt is due. The early
   * attempt doesn't count towards the limit after which a text is given up.
   */
  const scheduled = new Map<MessageRowId, number>();
  const wakeups = new OutboxWakeups(tick);
  let generation = 0;
  let ticker: ReturnType<typeof setInterval> | undefined;

  /**
   * Returns the identity's database. `isCurrent` tells whether it is still open and the outbox
   * hasn't been stopped since.
   */
  function begin() {
    const begun = generation;
    const db = store.current();
    return { db, isCurrent: () => generation === begun && store.current() === db };
  }

  async function giveUp(
    db: AccountDb | null,
    conversationId: string,
    id: MessageRowId,
    reason: string,
  ): Promise<void> {
    scheduled.delete(id);
    if (db) await store.remove(db, id).catch(logWriteFailure);
    chat.markFailed(conversationId, id, reason);
  }

  async function waitForGroupKey(
    db: AccountDb,
    conversationId: string,
    id: MessageRowId,
    reason: string,
  ): Promise<void> {
    const info = await store.holdInfo(db, id).catch(logWriteFailure);
    if (info === undefined) return;
    if (!info || serverTimeNow() - info.createdAt >= KEY_WAIT_CAP_MS) {
      const minutes = KEY_WAIT_CAP_MS / 60_000;
      return giveUp(db, conversationId, id, `group key not ready after ${minutes}min wait`);
    }
    await store.hold(db, id, serverTimeNow() + KEY_WAIT_POLL_MS).catch(logWriteFailure);
    console.log(`[outbox] 等群钥,${KEY_WAIT_POLL_MS / 1000}s 后再试 id=${id}:`, reason);
  }

  async function fail(conversationId: string, id: MessageRowId, reason: string): Promise<void> {
    inFlight.delete(id);
    const { db, isCurrent } = begin();
    if (!db || isPermanentFailure(reason)) return giveUp(db, conversationId, id, reason);
    if (isAwaitingGroupKey(reason)) return waitForGroupKey(db, conversationId, id, reason);

    const info = await store.holdInfo(db, id).catch(logWriteFailure);
    // Reading the outbox failed. The text is still in there and will be tried later.
    if (info === undefined) return;
    const countsAt = scheduled.get(id);
    const isTry = !isTooEarly(reason);
    // A phone doesn't notice that the WiFi of a train leads nowhere.
    const isOffline = chat.isOffline() || isNetworkAway();
    const isCounted = isTry && !isOffline && countsAt === undefined;
    if (!info || (isCounted && !canRetry(info.retry))) {
      return giveUp(db, conversationId, id, reason);
    }

    const now = serverTimeNow();
    const age = now - info.createdAt;
    const retryMs = isOffline ? offlineWaitMs(age) : backoffMs(info.retry);
    const wait = isTry ? retryMs : senderWaitMs(age);
    const nextAt = (isTry && countsAt) || now + wait;
    if (isTry) scheduled.delete(id);
    const count = isCounted ? `第 ${info.retry + 1} 次失败` : '不计次数';
    console.warn(`[outbox] ${count},${(nextAt - now) / 1000}s 后重试 id=${id}:`, reason);
    const schedule = () => {
      if (isCurrent()) wakeups.schedule(id, nextAt);
    };
    const postpone = isCounted ? store.bump : store.hold;
    await postpone(db, id, nextAt).then(schedule, logWriteFailure);
  }

  function tick(): Promise<void> {
    return sendRows((db) => store.due(db, serverTimeNow(), MAX_ROWS_A_TICK));
  }

  /**
   * Sends all waiting texts, also those that aren't due yet. With an id, only those of one
   * conversation.
   */
  const flush = (conversationId?: string): Promise<void> =>
    sendRows(async (db) => {
      const rows = await store.due(db);
      return conversationId ? rows.filter(({ convId }) => convId === conversationId) : rows;
    });

  async function sendRows(read: (db: AccountDb) => Promise<OutboxRow[]>): Promise<void> {
    const { db, isCurrent } = begin();
    if (!db) return;
    const rows = await read(db).catch(logWriteFailure);
    for (const row of rows ?? []) {
      if (!isCurrent()) return;
      if (!mayRetryWhileInFlight({ startedAt: inFlight.get(row.id) })) continue;
      const message = media.message(row.convId, row.id);
      if (isMediaPayload(message?.text ?? row.payload.text)) {
        await handBack(db, row, isCurrent).catch(logWriteFailure);
      } else {
        await sendAgain(db, row);
      }
    }
  }

  async function sendAgain(db: AccountDb, row: OutboxRow): Promise<void> {
    const { id, convId, sentSeq, nextAt } = row;
    if (chat.conversations().some((conversation) => conversation.id === convId)) {
      const now = serverTimeNow();
      const countsAt = scheduled.get(id) ?? nextAt;
      if (countsAt > now) scheduled.set(id, countsAt);
      else scheduled.delete(id);
      inFlight.set(id, now);
      chat.resend(convId, id, sentSeq);
    } else {
      console.warn('[outbox] 会话已不存在,丢弃 ', id);
      await store.remove(db, id).catch(logWriteFailure);
    }
  }

  async function handBack(
    db: AccountDb,
    { id, convId, sentSeq }: OutboxRow,
    isCurrent: () => boolean,
  ): Promise<void> {
    const message = media.message(convId, id);
    if (message && isSequenceNumber(sentSeq)) {
      const seq = message.mediaSendSeq ?? sentSeq;
      await media.persistSequence(db, convId, message, seq);
      if (!isCurrent()) return;
      media.applySequence(convId, id, seq);
    }
    await store.remove(db, id);
    if (!isCurrent()) return;
    wakeups.cancel(id);
    inFlight.delete(id);
    const left = media.message(convId, id);
    if (left) failInterrupted(convId, left);
  }

  const isUntried = ({ id, status, order }: ChatMessage): boolean =>
    status === 'sending' && order?.dev === MADE_HERE && !inFlight.has(id);

  /**
   * Adds a text that is missing in the outbox because the app ended right after it was written. It
   * has no sequence number yet, so nobody has received it.
   */
  async function takeUp(db: AccountDb, convId: string, { id, text }: ChatMessage): Promise<void> {
    const payload = encodeOutboxPayload({ msgId: id, text });
    await store
      .enqueue(db, { id, convId, payload, nextAt: serverTimeNow() })
      .catch(logWriteFailure);
  }

  /** Marks a message as failed if its status is "sending" although nothing sends it any more. */
  function failInterrupted(conversationId: string, { id, status }: ChatMessage): void {
    if (status !== 'sending' || inFlight.has(id) || media.inFlight(conversationId, id)) return;
    console.warn('[outbox] 上次退出时卡在发送中,落失败:', id);
    chat.markFailed(conversationId, id, INTERRUPTED);
  }

  return {
    /**
     * Puts a text into the outbox. Call this before the first attempt to send it, so that it isn't
     * lost if the app ends.
     */
    enqueue(conversationId: string, id: MessageRowId, text: string): void {
      const now = serverTimeNow();
      inFlight.set(id, now);
      const db = store.current();
      if (!db) return;
      const payload = encodeOutboxPayload({ msgId: id, text });
      const nextAt = scheduled.get(id) ?? now + backoffMs(0);
      const row = { id, convId: conversationId, payload, nextAt };
      keepPageFor(store.enqueue(db, row).catch(logWriteFailure));
    },

    done(id: MessageRowId): void {
      wakeups.cancel(id);
      inFlight.delete(id);
      scheduled.delete(id);
      const db = store.current();
      if (db) store.remove(db, id).catch(logWriteFailure);
    },

    /** Stores the sequence number that a failed attempt has used. To be called before `fail`. */
    rememberSeq(id: MessageRowId, error: unknown): void {
      const { sentSeq } = Object(error) as { sentSeq?: unknown };
      const db = store.current();
      if (db && isSequenceNumber(sentSeq)) {
        store.rememberSeq(db, id, sentSeq).catch(logWriteFailure);
      }
    },

    fail,
    tick,

    flush,
    isUnderWay: (id: MessageRowId): boolean => inFlight.has(id),

    /** Sends the waiting texts of a group at once, because its key has arrived. */
    async flushForGroup(groupId: string): Promise<void> {
      const conversationId = chat.conversationIdForGroup(groupId);
      if (conversationId) await flush(conversationId);
    },

    /** Continues with the texts that were waiting when the app ended, and sends until `stop`. */
    async resume(): Promise<void> {
      const { db, isCurrent } = begin();
      if (!db) return;
      const ids = await store.ids(db).catch(logWriteFailure);
      if (!isCurrent()) return;
      // If the outbox can't be read, it is unknown which messages were interrupted, so all stay as
      // they are.
      for (const { id: conversationId, messages } of ids ? chat.conversations() : []) {
        for (const message of messages) {
          const isMedia = isMediaPayload(message.text);
          if (ids && !ids.has(message.id) && !isMedia && isUntried(message)) {
            await takeUp(db, conversationId, message);
            if (!isCurrent()) return;
          } else if (!ids?.has(message.id) || isMedia) failInterrupted(conversationId, message);
        }
      }
      await flush();
      if (!isCurrent()) return;
      ticker ??= setInterval(() => tick().catch(logFailure('[outbox] 重试失败:')), OUTBOX_TICK_MS);
    },

    stop(): void {
      generation += 1;
      media.stopAll();
      wakeups.clear();
      clearInterval(ticker);
      ticker = undefined;
    },

    get generation(): number {
      return generation;
    },
  };
}

const logWriteFailure = logFailure('[chat] 写库失败:');
