import { CodedError, messageOf } from '@/lib/errors';
import type { Transfer, TransferOptions } from './file-system';

type Answer = { status: number; body: string };

/**
 * How long an upload may make no progress. The last bytes can wait in the system's buffers for long
 * if the connection is slow.
 */
const SILENCE_MS = 120_000;
/**
 * If a timer fires more than this too late, the app was suspended. A busy phone's timers are never
 * so late.
 */
const LATE_MS = 10_000;

/** Starts a transfer. Its signal aborts when `cancel` is called. */
export function startTransfer(task: (signal: AbortSignal) => Promise<Answer>): Transfer {
  const controller = new AbortController();
  const { signal } = controller;
  const response = task(signal).then(
    (answer) => (signal.aborted ? null : answer),
    (error) => {
      if (signal.aborted) return null;
      throw isFileFailure(error) ? error : new CodedError('ERR_NETWORK', messageOf(error));
    },
  );

  return {
    response,
    async cancel() {
      controller.abort();
      await response.catch(() => {});
    },
  };
}

/**
 * Whether the error comes from the file system. Its codes look like ENOENT and ENOSPC. Connection
 * errors have other codes, or only a message.
 */
const isFileFailure = (error: unknown): boolean => /^E[A-Z]+$/.test(Object(error).code);

/**
 * Starts an upload, and cancels it if it makes no progress. The system notices a dead connection
 * only late, and other uploads may be waiting for this one.
 */
export function startUpload(
  onProgress: TransferOptions['onProgress'],
  task: (signal: AbortSignal, onProgress: (done: number, total: number) => void) => Promise<Answer>,
): Transfer {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isLost = false;
  const listen = () => {
    clearTimeout(timer);
    const since = Date.now();
    timer = setTimeout(() => {
      // If the timer is this late, the app was suspended. The system may have continued the upload.
      if (Date.now() - since > SILENCE_MS + LATE_MS) return listen();
      isLost = true;
      void cancel();
    }, SILENCE_MS);
  };

  const { response, cancel } = startTransfer((signal) =>
    task(signal, (done, total) => {
      listen();
      onProgress?.(done, total);
    }),
  );
  listen();

  async function answer() {
    const found = await response.finally(() => clearTimeout(timer));
    if (isLost) throw new CodedError('ERR_TIMEOUT', 'The upload has come to a halt');
    return found;
  }
  return { response: answer(), cancel };
}
