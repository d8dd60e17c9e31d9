import { CodedError, messageOf } from '@/lib/errors';
import type { Transfer, TransferOptions } from './file-system';

type Answer = { status: number; body: string };

/** Long enough for the last bytes, which wait in the system's buffers while the line is slow. */
const SILENCE_MS = 120_000;
/** A busy phone's timers aren't so late. */
const LATE_MS = 10_000;

/** Starts a task that ends when its signal aborts. */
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

/** Such as ENOENT and ENOSPC. Broken connections have other codes everywhere, or only a text. */
const isFileFailure = (error: unknown): boolean => /^E[A-Z]+$/.test(Object(error).code);

/** No system notices in time that nobody answers any more, and others may wait for the upload. */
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
      // The app slept meanwhile, and the system may have gone on sending.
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
