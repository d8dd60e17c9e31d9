import { CodedError } from '@/lib/errors';
import type { LogChannel } from '@/platform/storage/native-log';
import { captureConsole, captureErrors, captureRequests } from './log-capture';
import { type LogSink, logProcInfo, onAppBackground, openLogSink } from './log-sink';
import { cutLine, redactField, withoutPeople } from './log-text';
import { shareLogFile } from './native-log-sink';

export { formatArgs, LOG_LINE_MAX, redact } from './log-text';

export const LOG_FLUSH_MS = 2000;
export const LOG_FLUSH_BYTES = 65_536;
export const LOG_BUFFER_MAX = { key: 2000, detail: 5000 };
const SLOW_WRITE_MS = 5;

/** Frequent events. They are kept in separate log files, so that they don't displace the others. */
const DETAIL_EVENTS = new Set(['log', 'net.http', 'rx.arrive']);

/** Events that say nothing about the user's contacts, so they may be logged in full. */
const OWN_EVENTS = new Set(['proc.start', 'log.io', 'errlog.upload', 'wallet.payment']);

/** "prod" logs only the important events, without anything that shows who writes to whom. */
export type LogProfile = 'test' | 'prod';

export type AppLogLine = { t: number; ev: string } & Record<string, unknown>;

type PerChannel = Record<LogChannel, number>;

export interface AppLogStatus {
  profile: LogProfile;
  enabled: boolean;
  sink: 'native' | 'not-opened' | 'none';
  opened: unknown;
  /** Number of lines that wait to be written. */
  buffered: PerChannel;
  /** Number of lines that were dropped since the last write, because too many were waiting. */
  droppedInJs: PerChannel;
}

const emptyBuffer = () => ({ lines: [] as string[], bytes: 0, dropped: 0 });

const newLog = () => ({
  profile: 'test' as LogProfile,
  enabled: false,
  /** `undefined` until the first use, `null` if the log couldn't be opened. */
  sink: undefined as LogSink | null | undefined,
  buffers: { key: emptyBuffer(), detail: emptyBuffer() },
  timer: undefined as ReturnType<typeof setTimeout> | undefined,
  now: Date.now as () => number,
  started: false,
  watchesBackground: false,
  exporting: false,
});

let log = newLog();

export function installAppLog(): void {
  if (log.enabled) return;
  log.enabled = true;
  log.profile = configuredProfile();
  captureErrors(trace, flushNow);
  if (log.profile === 'prod') return;
  captureConsole(logText);
  captureRequests(trace);
}

/**
 * Logs one event. Never throws. Does nothing before `installAppLog`, or if the log can't be opened.
 */
export function trace(event: string, fields: object = {}): void {
  try {
    if (!openedSink()) return;
    const channel = DETAIL_EVENTS.has(event) ? 'detail' : 'key';
    if (channel === 'detail' && log.profile === 'prod') return;

    if (!log.started) {
      log.started = true;
      append('key', 'proc.start', { ...processInfo(), profile: log.profile });
    }
    append(channel, event, fields);

    const { key, detail } = log.buffers;
    if (Math.max(key.bytes, detail.bytes) >= LOG_FLUSH_BYTES) flushNow();
    else flushSoon();
  } catch {
    // If logging fails, the caller goes on as usual.
  }
}

export const logText = (level: string, text: string): void =>
  trace('log', { lv: level, msg: cutLine(text) });

export async function flushLog(): Promise<void> {
  flushNow();
}

export function logStatus(): AppLogStatus {
  const { profile, enabled, sink, buffers } = log;
  const { key, detail } = buffers;
  return {
    profile,
    enabled,
    sink: sink ? 'native' : sink === null ? 'none' : 'not-opened',
    opened: sink?.opened ?? null,
    buffered: { key: key.lines.length, detail: detail.lines.length },
    droppedInJs: { key: key.dropped, detail: detail.dropped },
  };
}

/** Deletes the whole log, including the lines that wait to be written and the exported files. */
export async function clearAppLog(): Promise<void> {
  log.buffers = { key: emptyBuffer(), detail: emptyBuffer() };
  openedSink()?.clear();
}

/** Writes the log into a file and passes it to `share`. Returns the file's path. */
export async function exportAppLog(
  share: (path: string) => Promise<void> = shareLogFile,
): Promise<string> {
  const current = log;
  if (current.exporting) {
    throw new CodedError('ERR_LOG_EXPORT_RUNNING', '日志正在导出或分享，请完成后再试');
  }
  current.exporting = true;
  try {
    const sink = openedSink();
    if (!sink) {
      const reason = `日志未开启或写入器不可用(${logStatus().sink})`;
      throw new CodedError('ERR_LOG_UNAVAILABLE', reason);
    }
    flushNow();
    const path = await sink.exportBundle(logStatus());
    await share(path);
    return path;
  } finally {
    current.exporting = false;
  }
}

export function setLogSink(sink: LogSink | null, profile: LogProfile = 'test'): void {
  Object.assign(log, { sink, profile });
}

export function setLogClock(now: () => number): void {
  log.now = now;
}

/** Restores the state before `installAppLog`. Listeners that it has added stay in place. */
export function resetAppLog(): void {
  clearTimeout(log.timer);
  log = newLog();
}

/** Reads from the build's settings how much is logged. By default it is everything. */
function configuredProfile(): LogProfile {
  const isDevelopment = process.env.NODE_ENV === 'development';
  return process.env.EXPO_PUBLIC_LOG_PROFILE === 'prod' && !isDevelopment ? 'prod' : 'test';
}

function openedSink(): LogSink | null {
  if (log.sink === undefined && log.enabled) {
    log.sink = null;
    try {
      log.sink = openLogSink(log.profile);
    } catch (error) {
      console.warn('[app-log] 日志写入器打开失败', error);
    }
  }
  if (log.sink && log.enabled && !log.watchesBackground) {
    log.watchesBackground = true;
    onAppBackground(flushNow);
  }
  return log.sink ?? null;
}

function processInfo(): object {
  try {
    return logProcInfo();
  } catch {
    return {};
  }
}

function append(channel: LogChannel, event: string, fields: object): void {
  const own = { t: log.now(), ev: event };
  const isPrivate = log.profile === 'prod' && !OWN_EVENTS.has(event);
  const safe = Object.entries(fields).map(([name, value]) => {
    const shown = redactField(name, value);
    return [name, isPrivate ? withoutPeople(name, shown) : shown];
  });
  // `own` comes last again, so that fields called `t` or `ev` can't replace the entry's time and
  // event.
  const line = JSON.stringify({ ...own, ...Object.fromEntries(safe), ...own });

  const buffer = log.buffers[channel];
  buffer.lines.push(line);
  buffer.bytes += line.length + 1;
  while (buffer.lines.length > LOG_BUFFER_MAX[channel]) {
    buffer.bytes -= (buffer.lines.shift()?.length ?? 0) + 1;
    buffer.dropped += 1;
  }
}

function flushSoon(): void {
  log.timer ??= setTimeout(flushNow, LOG_FLUSH_MS);
}

function flushNow(): void {
  clearTimeout(log.timer);
  log.timer = undefined;
  const sink = openedSink();
  if (!sink) return;
  writeOut(sink, 'key');
  writeOut(sink, 'detail');
}

/** Writes the buffered lines. If this fails, they stay in the buffer for the next attempt. */
function writeOut(sink: LogSink, kind: LogChannel): void {
  const { lines, dropped } = log.buffers[kind];
  if (lines.length === 0) return;

  const text = `${lines.join('\n')}\n`;
  const start = log.now();
  try {
    sink.write(kind, text);
  } catch {
    flushSoon();
    return;
  }
  const ms = log.now() - start;
  log.buffers[kind] = emptyBuffer();
  // A slow write is reported by a line of the log. If writing that line were reported as well, the
  // reports would never end.
  const isReport = lines.length === 1 && lines[0]?.includes('"ev":"log.io"');
  if (dropped === 0 && (ms < SLOW_WRITE_MS || isReport)) return;
  append('key', 'log.io', { kind, ms, lines: lines.length, bytes: text.length, dropped });
  flushSoon();
}
