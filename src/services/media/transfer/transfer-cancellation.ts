import { pause, wait } from '@/lib/wait';
import { ServiceError } from '@/services/http/service-error';

export const transferCancelled = () =>
  new ServiceError('ERR_CANCELLED', 'Media transfer cancelled');

export function assertTransferActive(signal?: AbortSignal): void {
  if (signal?.aborted) throw transferCancelled();
}

/** Waits before a request is repeated. Rejects as soon as the signal is aborted. */
export async function waitTransferRetry(ms: number, signal?: AbortSignal): Promise<void> {
  assertTransferActive(signal);
  await (signal ? wait(ms, signal) : pause(ms));
  assertTransferActive(signal);
}

/** A controller that is also aborted by the caller's signal, until `unlink` is called. */
export function linkedController(outer?: AbortSignal) {
  const controller = new AbortController();
  const abort = () => controller.abort();
  if (outer?.aborted) abort();
  outer?.addEventListener('abort', abort, { once: true });
  return {
    signal: controller.signal,
    abort,
    unlink: () => outer?.removeEventListener('abort', abort),
  };
}
