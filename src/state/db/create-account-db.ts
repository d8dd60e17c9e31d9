import { bytesToHex } from '@noble/hashes/utils.js';
import { hasCode, logFailure } from '@/lib/errors';
import { DATABASE_IN_USE, type Database } from '@/platform/database';
import { primitives } from '@/platform/primitives';
import type { SecureStorage } from '@/state/mobile-secure-storage';
import { createDbQueue } from './create-db-queue';
import { withPatientReads } from './patient-reads';

const PRAGMAS = `PRAGMA journal_mode=WAL;
  PRAGMA foreign_keys=ON;
  PRAGMA synchronous=NORMAL;
  PRAGMA busy_timeout=3000;`;

/** The open connection of one identity. */
export type AccountDb = Database;

interface SqlDriver {
  /** The key is 64 hex digits. Fails if the file was encrypted with another key. */
  open(fileName: string, key: string): Promise<AccountDb>;
  /** Fails if the file doesn't exist. */
  remove(fileName: string): Promise<void>;
}

export interface AccountDbPorts {
  driver: SqlDriver;
  keyStore: Pick<SecureStorage, 'get' | 'set' | 'remove'>;
  migrate(db: AccountDb): Promise<void>;
  accountId(did: string): string;
  timed?<T>(name: 'dbKey' | 'dbOpen' | 'dbMigrate', step: () => Promise<T>): Promise<T>;
  randomBytes32?(): Uint8Array;
}

/**
 * Keeps the database of one identity open and runs all database work of the process through one
 * queue. A task of that queue must not await any of these functions, or it waits for itself.
 */
export function createAccountDb({
  driver,
  keyStore,
  migrate,
  accountId,
  timed = (_name, step) => step(),
  randomBytes32 = () => primitives.randomBytes(32),
}: AccountDbPorts) {
  const dbWrite = createDbQueue();

  let current: { id: string; db: AccountDb } | null = null;
  let opening: { id: string; done: Promise<AccountDb> } | null = null;
  /** The running change from one identity's database to another's. */
  let switching: Promise<AccountDb> | null = null;

  async function openAccountDb(did: string): Promise<AccountDb> {
    const id = accountId(did);
    while (switching) await switching.catch(() => {});
    if (current?.id === id) return current.db;
    if (opening?.id === id) return opening.done;

    const done = open(id).finally(() => {
      if (opening?.done === done) opening = null;
      if (switching === done) switching = null;
    });
    opening = { id, done };
    if (current) switching = done;
    return done;
  }

  async function open(id: string): Promise<AccountDb> {
    const key = await timed('dbKey', () => readKey(id));

    return dbWrite(async () => {
      if (current?.id === id) return current.db;
      const db = withPatientReads(await timed('dbOpen', () => openFile(id, key)));
      await closeIfFails(db, () => timed('dbMigrate', () => migrate(db)));
      current = { id, db };
      return db;
    });
  }

  async function openFile(id: string, knownKey: string | null): Promise<AccountDb> {
    const key = knownKey ?? (await readKey(id));
    // If the key of this identity's database is missing, a new database has to be created. The
    // former identity's stays open until that has succeeded.
    if (key) await closeCurrent();
    const db = key ? await driver.open(fileOf(id), key) : await createFile(id);
    await closeCurrent();
    await closeIfFails(db, () => db.execAsync(PRAGMAS));
    return db;
  }

  async function closeCurrent(): Promise<void> {
    if (!current) return;
    const { db } = current;
    current = null;
    await close(db);
  }

  /**
   * Creates a database with a new key. An old file without a key can't be read and would make every
   * opening fail, so it is deleted first. The key is stored last: if the app ends before that, the
   * next opening starts again.
   */
  async function createFile(id: string): Promise<AccountDb> {
    await driver.remove(fileOf(id)).then(
      () => console.warn('[db] 密钥已丢失,旧库无法解密,已删除'),
      (error) => {
        // If another tab has the file open, it may be creating this database. Any other error means
        // that there was no old file to delete.
        if (hasCode(error, DATABASE_IN_USE)) throw error;
      },
    );
    const key = bytesToHex(randomBytes32());
    const db = await driver.open(fileOf(id), key);
    await closeIfFails(db, () => keyStore.set(keyNameOf(id), key));
    return db;
  }

  function getAccountDb(did?: string): AccountDb | null {
    if (switching || !current) return null;
    return did === undefined || accountId(did) === current.id ? current.db : null;
  }

  const accountDbDidHex = (): string | null => (switching ? null : (current?.id ?? null));

  /** Tasks that are already queued still run before the connection closes. */
  async function closeAccountDb(): Promise<void> {
    if (!current) return;
    const { db } = current;
    current = null;
    await dbWrite(() => close(db));
  }

  /**
   * Lets `use` read and change another identity's database without switching to it. Null if this
   * device has none.
   */
  async function withOtherAccountDb<T>(
    did: string,
    use: (db: AccountDb) => Promise<T>,
  ): Promise<T | null> {
    const id = accountId(did);
    while (switching) await switching.catch(() => {});
    if (current?.id === id) return use(current.db);

    const key = await readKey(id);
    if (!key) return null;
    const db = withPatientReads(await driver.open(fileOf(id), key));
    try {
      return await use(db);
    } finally {
      await dbWrite(() => close(db));
    }
  }

  async function deleteAccountDb(did: string): Promise<void> {
    const id = accountId(did);
    // If the database is still being opened, that would create its file again after the deletion.
    if (opening?.id === id) await opening.done.catch(() => {});
    if (current?.id === id) await closeAccountDb();
    await driver.remove(fileOf(id)).catch(logFailure('[db] 删库文件失败(可能本就不存在):'));
    await keyStore.remove(keyNameOf(id)).catch(logFailure('[db] 删 DB Key 失败:'));
  }

  async function readKey(id: string): Promise<string | null> {
    const key = await keyStore.get(keyNameOf(id));
    return key && /^[0-9a-f]{64}$/i.test(key) ? key.toLowerCase() : null;
  }

  return {
    openAccountDb,
    getAccountDb,
    accountDbDidHex,
    dbWrite,
    closeAccountDb,
    withOtherAccountDb,
    hasAccountDb: async (did: string) => (await readKey(accountId(did))) !== null,
    deleteAccountDb,
  };
}

const fileOf = (id: string) => `quenda-${id}.db`;
const keyNameOf = (id: string) => `sqlcipher.key.${id}`;

const close = (db: AccountDb) =>
  db.closeAsync().catch(logFailure('[db] 关库失败,这条连接泄漏到进程退出(通常是还有语句等 GC):'));

async function closeIfFails(db: AccountDb, step: () => Promise<void>): Promise<void> {
  try {
    await step();
  } catch (error) {
    await close(db);
    throw error;
  }
}
