import { onUncaughtError, onUnhandledRejection } from '@/platform/uncaught-errors';
import { describeError, formatArgs } from './log-text';

type Trace = (event: string, fields: object) => void;

/** Logs uncaught errors. `trace` must never throw, because the original error would be lost. */
export function captureErrors(trace: Trace, flush: () => void): void {
  onUncaughtError((error, fatal) => {
    trace('error', { kind: 'uncaught', fatal, ...describeError(error) });
    if (fatal) flush();
  });

  // In development the runtime displays unhandled rejections itself and accepts only one listener
  // for them.
  if (process.env.NODE_ENV === 'development') return;
  onUnhandledRejection({
    onUnhandled: (id, error) =>
      trace('error', { kind: 'unhandled-rejection', id, ...describeError(error) }),
    onHandledLate: (id) => trace('error', { kind: 'rejection-handled-late', id }),
  });
}

export function captureConsole(log: (level: string, text: string) => void): void {
  for (const level of ['log', 'info', 'warn', 'error'] as const) {
    const write = console[level];
    if (!write) continue;
    console[level] = (...args: unknown[]) => {
      write.apply(console, args);
      try {
        log(level, formatArgs(args));
      } catch {
        // Some objects can't be converted to text. The console has already printed them, so nothing
        // is lost.
      }
    };
  }
}

let unloggedFetch: typeof fetch | undefined;

/**
 * Fetches without logging the request. Use this for addresses from private messages, because users
 * share their log.
 */
export const fetchUnlogged: typeof fetch = (...request) =>
  (unloggedFetch ?? globalThis.fetch)(...request);

export function captureRequests(trace: Trace): void {
  const { fetch } = globalThis;
  unloggedFetch = fetch;
  globalThis.fetch = async (input, init) => {
    const start = Date.now();
    const request = describeRequest(input, init);
    try {
      const response = await fetch(input, init);
      trace('net.http', { ...request, st: response.status, ms: Date.now() - start });
      return response;
    } catch (error) {
      trace('net.http', { ...request, ms: Date.now() - start, err: describeError(error).msg });
      throw error;
    }
  };
}

function describeRequest(input: RequestInfo | URL, init?: RequestInit): { m: string; url: string } {
  try {
    const request = typeof input === 'object' && 'url' in input ? input : null;
    const method = init?.method ?? request?.method ?? 'GET';
    const address = request?.url ?? String(input);
    return { m: method.toUpperCase(), url: address.replace(/[?#].*$/s, '?…') };
  } catch {
    return { m: 'GET', url: '' };
  }
}
