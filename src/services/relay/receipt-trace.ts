import { chatDiag, chatDiagFlush } from '@/core/message-deps';
import { wait } from '@/lib/wait';

/**
 * The longest time that a background task waits for the log to be stored. Afterwards, the system
 * may stop the app.
 */
const FLUSH_MS = 200;

const processStart = Date.now().toString(36);
let traces = 0;

/**
 * Logs the steps of one task, such as sending a receipt or fetching messages. The returned function
 * logs a step, with the time since the beginning.
 */
export function receiptTrace(name: string, context: object = {}) {
  traces += 1;
  const trace = `${processStart}-${traces}`;
  const startedAt = performance.now();

  function mark(stage: string, fields: object = {}): void {
    const elapsedMs = Math.round(performance.now() - startedAt);
    chatDiag('receive', 'info', `[receipt] ${name}_${stage}`, {
      ctx: { ...context, ...fields, trace, elapsedMs },
    });
  }

  mark('start');
  return mark;
}

/** Waits until the log is stored, but no longer than `FLUSH_MS`. */
export async function flushReceiptTrace(): Promise<void> {
  const over = new AbortController();
  const flushed = chatDiagFlush().catch((error) =>
    console.warn('[receipt] diagnostic flush failed:', nameOf(error)),
  );
  await Promise.race([flushed, wait(FLUSH_MS, over.signal)]);
  over.abort();
}

/**
 * The fields of an error that may be logged. Its message is left out, because it may contain what
 * people wrote.
 */
export function receiptFailure(error: unknown) {
  const { code, status } = Object(error) as Record<string, unknown>;
  const isPlainCode =
    typeof code === 'number' || (typeof code === 'string' && /^[A-Z0-9_-]{1,48}$/.test(code));
  return {
    error: nameOf(error),
    code: isPlainCode ? code : 'unknown',
    status: typeof status === 'number' ? status : -1,
  };
}

/** The end of a message's reference, which is enough to match the logs of two phones. */
export const receiptRef = (reference: unknown): string =>
  typeof reference === 'string' && /^[0-9a-f]+$/i.test(reference)
    ? reference.slice(-24).toLowerCase()
    : 'unknown';

function nameOf(error: unknown): string {
  const { name } = Object(error) as Record<string, unknown>;
  return typeof name === 'string' && name ? name.slice(0, 48) : 'unknown';
}
