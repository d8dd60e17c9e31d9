import { serverTimeNow } from '@/core/server-clock';
import { logFailure } from '@/lib/errors';
import { createQueue } from '@/lib/queue';
import { kvGet, kvSet } from '@/state/persist';
import type { PushPresenter } from './notify/create-presenter';
import { pushPresenter } from './notify/presenter';

const LEDGER_KEY = 'push.notif.ledger.v1';
const LEDGER_MAX = 200;

interface NotifiedRecord {
  /**
   * Names the message or call that the notification is about. Usually also the notification's id.
   */
  ref: string;
  /** The conversation. Missing until it is known, and again after the notification was removed. */
  sessionId?: string | null;
  /**
   * The id of the message in its chat. Missing if a push has announced the message, because `ref`
   * then contains the id.
   */
  messageId?: string;
  /** When the message was sent or the call ended, in the server's time. */
  at: number;
}

interface LedgerPorts {
  kvGet(key: string): Promise<unknown>;
  kvSet(key: string, value: unknown): Promise<void>;
  presenter: Pick<PushPresenter, 'dismiss' | 'setBadge'>;
  now(): number;
}

export type NotifLedger = ReturnType<typeof createNotifLedger>;

/**
 * Records the notifications of all identities. A message can arrive by push and over the relay, and
 * the second one must not notify again. When a conversation is read, its notifications disappear,
 * but their records stay.
 */
export function createNotifLedger({ presenter, now, ...kv }: LedgerPorts) {
  /**
   * All records of notifications are read and written together, so only one change may run at a
   * time.
   */
  const inTurn = createQueue();

  /**
   * Whether the storage failed when the records were read. They must then not be overwritten.
   * Damaged records may be, because they can never be read again.
   */
  let hasReadFailed = false;

  async function readLedger(): Promise<NotifiedRecord[]> {
    hasReadFailed = false;
    const stored = await kv.kvGet(LEDGER_KEY).catch((error) => {
      hasReadFailed = !(error instanceof SyntaxError);
    });
    return Array.isArray(stored) ? stored : [];
  }

  async function write(records: readonly NotifiedRecord[]): Promise<void> {
    if (hasReadFailed) return;
    await kv
      .kvSet(LEDGER_KEY, records.slice(-LEDGER_MAX))
      .catch(logFailure('[push] 写通知台账失败(可能重复弹通知):'));
  }

  async function syncBadge(count: number): Promise<void> {
    await presenter
      .setBadge(Math.max(0, Math.floor(count)))
      .catch(logFailure('[push] 设置角标失败(部分桌面本就不支持):'));
  }

  return {
    readLedger: (): Promise<NotifiedRecord[]> => inTurn(readLedger),

    /**
     * Records that the user is notified of something. Returns false if that has happened before. If
     * two calls come at once, only one of them gets true.
     */
    recordNotified: (ref: string, details: Partial<NotifiedRecord> = {}): Promise<boolean> =>
      inTurn(async () => {
        const records = await readLedger();
        if (records.some((record) => record.ref === ref)) return false;
        await write([...records, { ...details, ref, at: details.at ?? now() }]);
        return true;
      }),

    /** Adds the conversation to a notification's record, if that record exists. */
    attachSession: (ref: string, sessionId: string): Promise<void> =>
      inTurn(async () => {
        const records = await readLedger();
        if (!records.some((record) => record.ref === ref)) return;
        await write(
          records.map((record) => (record.ref === ref ? { ...record, sessionId } : record)),
        );
      }),

    /**
     * Removes a notification together with its record, so that the user is notified again if its
     * message only arrives later.
     */
    withdraw: (ref: string): Promise<void> =>
      inTurn(async () => {
        const records = await readLedger();
        // Removes the record before the notification. If the system ends the app between the two,
        // the message can still notify the user.
        await write(records.filter((record) => record.ref !== ref));
        await presenter.dismiss(ref).catch(logFailure('[push] notification not removed:'));
      }),

    clearSessionNotifications: (
      isRead: (sessionId: string, record: NotifiedRecord) => boolean,
    ): Promise<void> =>
      inTurn(async () => {
        const records = await readLedger();
        const own = records.filter(
          (record) => record.sessionId && isRead(record.sessionId, record),
        );
        if (own.length === 0) return;
        for (const { ref } of own) {
          await presenter.dismiss(ref).catch(logFailure('[push] 撤回通知失败:'));
        }
        // Removes the conversation from the records of these notifications, so that they aren't
        // dismissed again.
        await write(
          records.map((record) =>
            own.includes(record) ? { ref: record.ref, at: record.at } : record,
          ),
        );
        console.log(`[push] 进入会话，清除 ${own.length} 条通知`);
      }),

    syncBadge,

    clearAllNotifications: (): Promise<void> =>
      inTurn(async () => {
        const records = await readLedger();
        for (const { ref } of records) await presenter.dismiss(ref).catch(() => {});
        await write([]);
        await syncBadge(0);
        console.log(`[push] 已清空全部通知（${records.length} 条）`);
      }),
  };
}

export const notifLedger = createNotifLedger({
  kvGet,
  kvSet,
  presenter: pushPresenter,
  now: serverTimeNow,
});
