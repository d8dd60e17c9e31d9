import { createDiagList } from './diag-list';
import { formatArgs } from './log-text';

export const DIAG_MAX = 300;
export const CALL_DIAG_MAX = 600;

/**
 * After this long without an entry of the stage "call", the log assumes that no call is in
 * progress. Entries that count as `Noise` are ignored here.
 */
const QUIET_MS = 120_000;
/** While no call is in progress, a repeated entry is written at most this often. */
const NOISE_INTERVAL_MS = 600_000;

export type DiagLevel = 'info' | 'warn' | 'error';

export interface DiagOptions {
  /** What kind of problem it is, for example "config", "network" or "bug". */
  cat?: string;
  ctx?: Record<string, unknown>;
}

export interface DiagEntry extends DiagOptions {
  /** The device time in milliseconds. */
  t: number;
  /** The area of the app, for example "token", "notify" or "call". */
  stage: string;
  level: DiagLevel;
  msg: string;
}

/** Resolves to null if there is no storage. The log is then kept in memory only. */
export type DiagStoragePort = () => Promise<{
  kvGet(key: string): Promise<unknown>;
  kvSet(key: string, value: unknown): Promise<void>;
} | null>;

interface PushDiagLogPorts {
  storage: DiagStoragePort;
  now?(): number;
}

/**
 * Log entries that repeat, such as those of a connection that comes and goes. While no call is in
 * progress, most of them are only counted, and the newest is written before the next entry of the
 * stage "call".
 */
interface Noise {
  held: DiagEntry | null;
  suppressed: number;
  writtenAt: number;
}

/**
 * A short history of pushes, calls, syncs and starts, which is kept when the process ends. Calls
 * have their own list, so that other entries can't push them out, and the other way round.
 */
export function createPushDiagnosticsLog({ storage, now = () => Date.now() }: PushDiagLogPorts) {
  const pushes = createDiagList({
    key: 'push.diag.log.v1',
    max: DIAG_MAX,
    delayMs: 1000,
    failureText: '[push/diag] 日志落盘失败',
    storage,
  });
  const calls = createDiagList({
    key: 'call.diag.log.v1',
    max: CALL_DIAG_MAX,
    delayMs: 250,
    failureText: '[push/diag] 呼叫日志落盘失败',
    storage,
  });
  const noises = new Map<string, Noise>();
  let lastCallAt = Number.NEGATIVE_INFINITY;

  function writeCall(entry: DiagEntry): void {
    calls.add(entry);
    calls.storeSoon();
  }

  function writeNoise(noise: Noise, entry: DiagEntry, at: number): void {
    writeCall(entry);
    noise.held = null;
    noise.suppressed = 0;
    noise.writtenAt = at;
  }

  /**
   * Writes the newest held entry of each `Noise`. Called when a call may have begun, because these
   * entries may explain problems of the call.
   */
  function writeHeld(at: number): void {
    for (const noise of noises.values()) {
      if (!noise.held) continue;
      const agoMs = at - noise.held.t;
      const entry = withSuppressed(noise.held, noise.suppressed, agoMs > 0 ? { agoMs } : {});
      writeNoise(noise, entry, at);
    }
  }

  return {
    pushLog(stage: string, level: DiagLevel, msg: string, options: DiagOptions = {}): void {
      const entry = entryOf(now(), stage, level, msg, options);
      echo(entry);
      if (stage === 'call') {
        if (entry.t - lastCallAt >= QUIET_MS) writeHeld(entry.t);
        lastCallAt = entry.t;
        writeCall(entry);
        return;
      }
      pushes.add(entry);
      if (level === 'info') pushes.storeSoon();
      else void pushes.store();
    },

    /**
     * Logs an entry that repeats, such as a connection that comes and goes. Entries with the same
     * `key` count as repetitions.
     */
    pushCallNoise(key: string, level: DiagLevel, msg: string, ctx?: DiagOptions['ctx']): void {
      const entry = entryOf(now(), 'call', level, msg, { ctx });
      echo(entry);
      const noise = noises.get(key) ?? {
        held: null,
        suppressed: 0,
        writtenAt: Number.NEGATIVE_INFINITY,
      };
      noises.set(key, noise);
      if (noise.held) noise.suppressed += 1;

      const quiet = entry.t - lastCallAt >= QUIET_MS;
      if (quiet && entry.t - noise.writtenAt < NOISE_INTERVAL_MS) noise.held = entry;
      else writeNoise(noise, withSuppressed(entry, noise.suppressed), entry.t);
    },

    /**
     * Returns all entries in order of time. Frequent ones that weren't written yet are marked as
     * `held`.
     */
    async readDiagLog(): Promise<DiagEntry[]> {
      const written = [...(await pushes.read()), ...(await calls.read())];
      const held = [...noises.values()].flatMap((noise) =>
        noise.held ? [withSuppressed(noise.held, noise.suppressed, { held: true })] : [],
      );
      return [...written, ...held].sort((a, b) => a.t - b.t);
    },

    async flushDiagLog(): Promise<void> {
      await Promise.all([pushes.store(), calls.store()]);
    },

    async clearDiagLog(): Promise<void> {
      await Promise.all([pushes.clear(), calls.clear()]);
    },

    /** Empties the log in memory. For tests of code that uses the shared log of the app. */
    resetDiagLog(): void {
      pushes.reset();
      calls.reset();
      noises.clear();
      lastCallAt = Number.NEGATIVE_INFINITY;
    },
  };
}

/** Formats an entry as one line for support staff. */
export function formatEntry({ t, stage, level, msg, cat, ctx }: DiagEntry): string {
  const time = new Date(t).toISOString().slice(11, 23);
  const mark = level === 'info' ? ' ' : level === 'warn' ? '!' : 'X';
  const category = cat ? ` [${cat}]` : '';
  const context = ctx && Object.keys(ctx).length > 0 ? ` ${JSON.stringify(ctx)}` : '';
  return `${time} ${mark} ${stage.padEnd(7)}${category} ${msg}${context}`;
}

/** Shortens a DID or id for the log, so that it can still be told from others. */
export function callTag(value: unknown, length = 8): string {
  if (typeof value !== 'string' || value === '') return '-';
  return value.replace(/^did:zq:/, '').slice(0, length);
}

function entryOf(
  t: number,
  stage: string,
  level: DiagLevel,
  msg: string,
  { cat, ctx }: DiagOptions,
): DiagEntry {
  return { t, stage, level, msg, ...(cat && { cat }), ...(ctx && { ctx }) };
}

function withSuppressed(entry: DiagEntry, suppressed: number, more: object = {}): DiagEntry {
  const extra = { ...(suppressed > 0 && { suppressed }), ...more };
  return Object.keys(extra).length > 0 ? { ...entry, ctx: { ...entry.ctx, ...extra } } : entry;
}

function echo({ stage, level, msg, cat, ctx }: DiagEntry): void {
  const text = `[push/${stage}] ${msg}${cat ? ` (${cat})` : ''}`;
  // Each message causes a dozen of these lines, and consoles take long to format objects, and on
  // phones also two texts. So a single text is passed.
  if (level === 'info') console.log(formatArgs([text, ctx ?? '']));
  else console.warn(text, ctx ?? '');
}
