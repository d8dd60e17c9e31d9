import { logFailure } from '@/lib/errors';
import { createQueue } from '@/lib/queue';
import type { DiagEntry, DiagStoragePort } from './create-push-diag-log';

interface DiagListOptions {
  key: string;
  max: number;
  /** How long entries are collected before they are stored together. */
  delayMs: number;
  failureText: string;
  storage: DiagStoragePort;
}

/**
 * A log that keeps its newest `max` entries, in memory and in the key-value store. The oldest comes
 * first.
 */
export function createDiagList({ key, max, delayMs, failureText, storage }: DiagListOptions) {
  let entries: DiagEntry[] = [];
  let loading: Promise<void> | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const inTurn = createQueue();

  function load(): Promise<void> {
    loading ??= readStored().then((stored) => {
      entries = [...stored, ...entries].slice(-max);
    });
    return loading;
  }

  /**
   * Reads the stored entries. If that fails, for example because they are damaged, the list begins
   * empty and overwrites them.
   */
  async function readStored(): Promise<DiagEntry[]> {
    const stored = await storage()
      .then((store) => store?.kvGet(key))
      .catch(() => null);
    return Array.isArray(stored) ? stored : [];
  }

  async function store(): Promise<void> {
    clearTimeout(timer);
    timer = undefined;
    await load();
    await inTurn(async () => (await storage())?.kvSet(key, entries)).catch(logFailure(failureText));
  }

  return {
    store,
    storeSoon(): void {
      timer ??= setTimeout(store, delayMs);
    },

    add(entry: DiagEntry): void {
      entries = [...entries, entry].slice(-max);
    },

    async read(): Promise<readonly DiagEntry[]> {
      await load();
      return entries;
    },

    async clear(): Promise<void> {
      await load();
      entries = [];
      await store();
    },

    reset(): void {
      clearTimeout(timer);
      timer = undefined;
      loading = undefined;
      entries = [];
    },
  };
}
