import { serverTimeNow } from '@/core/server-clock';
import { logFailure } from '@/lib/errors';
import { createQueue } from '@/lib/queue';
import { kvGet, kvSet } from '@/state/persist';
import type { PushPresenter } from './notify/create-presenter';
import { pushPresenter } from './notify/presenter';

const LEDGER_KEY = 'push.notif.ledger.v1';
const LEDGER_MAX = 200;

interface NotifiedRecord {
  /** Of the notification: a message's, or what the chats gave with the record of a call. */
  ref: string;
  /** Of the conversation, from when it is known until it is read. */
  sessionId?: string;
  /** Server time. */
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
 * What was notified, for all identities. A message comes by push and over the relay: whoever finds it
 * here stays quiet. Reading a conversation takes its notifications away, but not their records.
 */
export function createNotifLedger({ presenter, now, ...kv }: LedgerPorts) {
  /** The list is read and written whole. */
  const inTurn = createQueue();

  /** It couldn't be read in this turn, so it must not be overwritten. */
  let isUnread = false;

  async function readLedger(): Promise<NotifiedRecord[]> {
    isUnread = false;
    const stored = await kv.kvGet(LEDGER_KEY).catch((error) => {
      isUnread = !(error instanceof SyntaxError);
    });
    return Array.isArray(stored) ? stored : [];
  }

  async function write(records: readonly NotifiedRecord[]): Promise<void> {
    if (isUnread) return;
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

    /** Gives whether this is the first time, so that of two who come at once only one goes on. */
    recordNotified: (ref: string, sessionId?: string | null): Promise<boolean> =>
      inTurn(async () => {
        const records = await readLedger();
        if (records.some((record) => record.ref === ref)) return false;
        await write([...records, { ref, ...(sessionId && { sessionId }), at: now() }]);
        return true;
      }),

    /** Only what is recorded gets a conversation. */
    attachSession: (ref: string, sessionId: string): Promise<void> =>
      inTurn(async () => {
        const records = await readLedger();
        if (!records.some((record) => record.ref === ref)) return;
        await write(
          records.map((record) => (record.ref === ref ? { ...record, sessionId } : record)),
        );
      }),

    clearSessionNotifications: (
      isRead: (sessionId: string, ref: string) => boolean,
    ): Promise<void> =>
      inTurn(async () => {
        const records = await readLedger();
        const own = records.filter(({ sessionId, ref }) => sessionId && isRead(sessionId, ref));
        if (own.length === 0) return;
        for (const { ref } of own) {
          await presenter.dismiss(ref).catch(logFailure('[push] 撤回通知失败:'));
        }
        // The next time there is nothing to take away.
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
  // `persist` belongs to a load cycle, so its functions may be looked up only when they are called.
  kvGet: (key) => kvGet(key),
  kvSet: (key, value) => kvSet(key, value),
  presenter: pushPresenter,
  now: serverTimeNow,
});
