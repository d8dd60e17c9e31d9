import '@/platform/worker-address';
import * as SQLite from '@journeyapps/wa-sqlite';
import createModule from '@journeyapps/wa-sqlite/dist/mc-wa-sqlite.mjs';
import wasmUrl from '@journeyapps/wa-sqlite/dist/mc-wa-sqlite.wasm';
import { AccessHandlePoolVFS } from '@journeyapps/wa-sqlite/src/examples/AccessHandlePoolVFS.js';
import { CodedError, logFailure } from '@/lib/errors';
import { pause } from '@/lib/wait';
import { toBound } from './bind';
import { DATABASE_CLOSED, DATABASE_IN_USE, type SqlValue } from './database.types';
import { SQLCIPHER_FORMAT, unlockWith } from './unlock';

const FOLDER = 'databases';
const OTHER_TAB_WAIT_MS = 3000;
const LOOK_MS = 4 * 60_000;
const RETRY_MS = 3000;
/** The database file, its write-ahead log and its journal. */
const FILES_PER_DATABASE = 3;
/**
 * The write-ahead log needs exclusive mode, as there is no shared memory here. Temporary data stays
 * in memory, because files with it wouldn't be encrypted.
 */
const BEFORE_FIRST_READ = 'PRAGMA locking_mode = exclusive; PRAGMA temp_store = memory;';

async function loadEngine() {
  const program = await WebAssembly.compileStreaming(fetch(wasmUrl)).catch(async () =>
    WebAssembly.compile(await download(wasmUrl)),
  );
  // Uses the WebAssembly file that this worker has fetched itself. If the database package fetched
  // it and failed, it would also throw an error that nobody can catch.
  const module = await createModule({
    instantiateWasm: (imports: WebAssembly.Imports, use: UseInstance) =>
      use(new WebAssembly.Instance(program, imports), program),
  });
  const sqlite = SQLite.Factory(module);
  const files = await AccessHandlePoolVFS.create(FOLDER, module);
  sqlite.vfs_register(files, true);
  module.ccall('sqlite3mc_vfs_create', 'int', ['string', 'int'], [FOLDER, 1]);
  // Safari 17 sometimes refuses to open the folder again. The start must not fail with it: the files
  // would stay open, so no later start could open them.
  keepFiles().catch(logFailure('[db] files may not last in a private window:'));
  return { sqlite, files };
}

type UseInstance = (instance: WebAssembly.Instance, program: WebAssembly.Module) => void;

/**
 * Downloads the database engine. Tries again as long as there is no connection or the server fails.
 * If it gave up, people would see an empty app and write into it.
 */
async function download(url: string): Promise<ArrayBuffer> {
  const attempt = async () => {
    const response = await fetch(url);
    return response.status < 500 ? response.arrayBuffer() : undefined;
  };
  for (;;) {
    const content = await attempt().catch(() => undefined);
    if (content) return content;
    await pause(RETRY_MS);
  }
}

/**
 * Looks into the folder of the databases regularly. In private windows Chromium deletes a site's
 * files if the site hasn't accessed them for ten minutes.
 */
async function keepFiles(): Promise<void> {
  const folder = await (await navigator.storage.getDirectory()).getDirectoryHandle(FOLDER);
  setInterval(() => void folder.keys().next(), LOOK_MS);
}

type Engine = Awaited<ReturnType<typeof loadEngine>>;

/**
 * Browsers let only one tab at a time open the database files, so one tab owns all databases until
 * it closes.
 */
function claimEngine() {
  return new Promise<Engine>((resolve, reject) => {
    navigator.locks
      .request(FOLDER, { signal: AbortSignal.timeout(OTHER_TAB_WAIT_MS) }, async () => {
        resolve(await loadEngine());
        await new Promise(() => undefined);
      })
      .catch((error) => {
        const inUse = Object.assign(new Error('The databases are open in another tab.'), {
          code: DATABASE_IN_USE,
        });
        reject(error.name === 'TimeoutError' ? inUse : error);
      });
  });
}

let engine: Engine | undefined;
const getEngine = async () => (engine ??= await claimEngine());

/**
 * Open files by name. A file that is opened twice shares one connection, as there are no file
 * locks.
 */
const connections = new Map<string, { handle: number; users: number }>();

async function open(fileName: string, key: string) {
  const { sqlite, files } = await getEngine();
  const connection = connections.get(fileName);
  if (connection) {
    connection.users++;
    return;
  }
  const free = files.getCapacity() - files.getSize();
  if (free < FILES_PER_DATABASE) await files.addCapacity(FILES_PER_DATABASE - free);
  connections.set(fileName, { handle: await sqlite.open_v2(fileName), users: 1 });
  try {
    await query(
      fileName,
      `${BEFORE_FIRST_READ}${SQLCIPHER_FORMAT}${unlockWith(key)}PRAGMA cache_size = -16000;`,
    );
  } catch (error) {
    await close(fileName);
    throw error;
  }
}

async function query(fileName: string, sql: string, params: SqlValue[] = [], limit = Infinity) {
  const { sqlite } = await getEngine();
  const connection = connections.get(fileName);
  if (!connection) throw new CodedError(DATABASE_CLOSED, `Database ${fileName} is closed.`);

  // Rows are sent as arrays. Column names would have to be copied to the page with every row.
  const rows: unknown[][] = [];
  let names: string[] = [];
  for await (const statement of sqlite.statements(connection.handle, sql)) {
    sqlite.bind_collection(statement, params.map(toBound));
    names = sqlite.column_names(statement);
    while (rows.length < limit && (await sqlite.step(statement)) === SQLite.SQLITE_ROW) {
      rows.push(sqlite.row(statement));
    }
  }
  return { names, rows, changes: sqlite.changes(connection.handle) };
}

async function close(fileName: string) {
  const { sqlite } = await getEngine();
  const connection = connections.get(fileName);
  if (!connection || --connection.users > 0) return;
  connections.delete(fileName);
  await sqlite.close(connection.handle);
}

async function remove(fileName: string) {
  const { files } = await getEngine();
  const found = new DataView(new ArrayBuffer(4));
  files.jAccess(fileName, 0, found);
  if (!found.getInt32(0, true)) throw new Error(`There is no database ${fileName}.`);
  for (const suffix of ['', '-wal', '-journal']) files.jDelete(fileName + suffix, 0);
}

const methods = { open, query, close, remove };
export type Methods = typeof methods;
export interface Call {
  id: number;
  method: keyof Methods;
  args: unknown[];
}
export type Answer =
  | { id: number; result: unknown }
  | { id: number; error: { message: string; code?: string | number } };

async function answer({ id, method, args }: Call): Promise<Answer> {
  try {
    return {
      id,
      result: await (methods[method] as (...args: unknown[]) => Promise<unknown>)(...args),
    };
  } catch (error) {
    const { message, code } = error as Error & { code?: string | number };
    return { id, error: { message, code } };
  }
}

let previous = Promise.resolve();
self.onmessage = ({ data }: MessageEvent<Call>) => {
  previous = previous.then(async () => self.postMessage(await answer(data)));
};
