import { logFailure } from '@/lib/errors';
import { lostWorkers } from '@/platform/lost-workers.web';
import type { Database, OpenDatabase, RemoveDatabase, SqlValue } from './database.types';
import type { Answer, Call, Methods } from './database.worker';
import { inTransaction } from './transaction';

const RETRY_MS = 3000;

interface WaitingCall {
  request: Call;
  resolve(result: unknown): void;
  reject(error: Error): void;
}

const waiting = new Map<number, WaitingCall>();
let worker: Worker | undefined;
let lastId = 0;

// Safari keeps a page that was left asleep, for its back button. An asleep worker would keep the
// databases locked, and the app's next page would find no chats.
addEventListener('pagehide', ({ persisted }) => persisted && worker?.terminate());

function startWorker() {
  // From now on there is data to lose. Without this, a browser may delete it when space runs out.
  navigator.storage?.persist().catch(logFailure('[db] 浏览器未答应长期保存数据:'));

  const started = new Worker(
    new URL('./database.worker', import.meta.url),
    /* @vite-ignore */ {
      // In cross-origin isolated pages, Expo's code starts the worker with `importScripts`. Workers
      // of the type "module" don't have that function.
      type: crossOriginIsolated ? 'classic' : 'module',
    },
  );
  let hasAnswered = false;
  started.onmessage = ({ data }: MessageEvent<Answer>) => {
    hasAnswered = true;
    const call = waiting.get(data.id);
    waiting.delete(data.id);
    if ('error' in data)
      call?.reject(Object.assign(new Error(data.error.message), { code: data.error.code }));
    else call?.resolve(data.result);
  };
  started.onerror = () => {
    if (!hasAnswered) return startAgain(started);
    worker = undefined;
    for (const call of waiting.values()) call.reject(new Error('The database has stopped.'));
    waiting.clear();
  };
  return started;
}

/**
 * Starts a new worker if the worker's file couldn't be fetched, and repeats all calls. If they
 * failed instead, people would see an empty app and write into it.
 */
function startAgain(lost: Worker): void {
  lost.terminate();
  lostWorkers.tell();
  setTimeout(() => {
    worker = startWorker();
    for (const { request } of waiting.values()) worker.postMessage(request);
  }, RETRY_MS);
}

function call<Name extends keyof Methods>(method: Name, ...args: Parameters<Methods[Name]>) {
  return new Promise<Awaited<ReturnType<Methods[Name]>>>((resolve, reject) => {
    worker ??= startWorker();
    const request: Call = { id: ++lastId, method, args };
    waiting.set(request.id, { request, resolve: resolve as (result: unknown) => void, reject });
    worker.postMessage(request);
  });
}

export const openDatabase: OpenDatabase = async (fileName, key) => {
  await call('open', fileName, key);

  async function read<Row>(sql: string, params?: SqlValue[], limit?: number): Promise<Row[]> {
    const { names, rows } = await call('query', fileName, sql, params, limit);
    return rows.map((values) => {
      const row: Record<string, unknown> = {};
      for (const [index, name] of names.entries()) row[name] = values[index];
      return row as Row;
    });
  }

  const database: Database = {
    execAsync: async (sql) => void (await call('query', fileName, sql)),
    runAsync: async (sql, params) => ({
      changes: (await call('query', fileName, sql, params)).changes,
    }),
    getAllAsync: (sql, params) => read(sql, params),
    getFirstAsync: async <Row>(sql: string, params?: SqlValue[]) =>
      (await read<Row>(sql, params, 1))[0] ?? null,
    withTransactionAsync: (task) => inTransaction(database, task),
    closeAsync: () => call('close', fileName),
  };
  return database;
};

export const removeDatabase: RemoveDatabase = (fileName) => call('remove', fileName);
