import { createDiagList } from './diag-list';
import { formatArgs } from './log-text';

export const DIAG_MAX = 300;
export const CALL_DIAG_MAX = 600;

/** Without a call entry for so long, calls are quiet. */
const QUIET_MS = 120_000;
/** In quiet times, what repeats is written no more often. */
const NOISE_INTERVAL_MS = 600_000;

export type DiagLevel = 'info' | 'warn' | 'error';

export interface DiagOptions {
  /** Such as "config", "network" or "bug". */
  cat?: string;
  ctx?: Record<string, unknown>;
}

export interface DiagEntry extends DiagOptions {
  /** Milliseconds of the device clock. */
  t: number;
  /** An area, such as "token", "notify" or "call". */
  stage: string;
  level: DiagLevel;
  msg: string;
}

/** Null when there is no store; the log then lives in memory only. */
export type DiagStoragePort = () => Promise<{
  kvGet(key: string): Promise<unknown>;
  kvSet(key: string, value: unknown): Promise<void>;
} | null>;

interface PushDiagLogPorts {
  storage: DiagStoragePort;
  now?(): number;
}

/** What repeats under one key: the newest entry waits, the ones before it are only counted. */
interface Noise {
  held: DiagEntry | null;
  suppressed: number;
  writtenAt: number;
}

/**
 * A short history of pushes, calls, syncs and starts, which outlives the process. Calls have a list
 * of their own, so that neither drives out the other.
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

  /** Shows what happened before the quiet ended. */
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

    /** For what repeats, such as a connection that comes and goes. `key` says what is alike. */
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

    /** Everything in the order of time, with what still waits marked as `held`. */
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

    /** For tests of code that uses the live log. */
    resetDiagLog(): void {
      pushes.reset();
      calls.reset();
      noises.clear();
      lastCallAt = Number.NEGATIVE_INFINITY;
    },
  };
}

/** One line for people who look for a fault. */
export function formatEntry({ t, stage, level, msg, cat, ctx }: DiagEntry): string {
  const time = new Date(t).toISOString().slice(11, 23);
  const mark = level === 'info' ? ' ' : level === 'warn' ? '!' : 'X';
  const category = cat ? ` [${cat}]` : '';
  const context = ctx && Object.keys(ctx).length > 0 ? ` ${JSON.stringify(ctx)}` : '';
  return `${time} ${mark} ${stage.padEnd(7)}${category} ${msg}${context}`;
}

/** Enough of a DID or id to tell it from others in the log. */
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
  // Each message brings a dozen of these, and consoles take long to lay out an object.
  if (level === 'info') console.log(text, formatArgs([ctx ?? '']));
  else console.warn(text, ctx ?? '');
}
