import { messageOf } from '@/lib/errors';
import { hideUrls } from '@/lib/hide-urls';
import { wait } from '@/lib/wait';
import { watchNetwork } from '@/platform/network';
import { nextTurn } from '@/platform/next-turn';
import { assertTransferActive, linkedController, waitTransferRetry } from './transfer-cancellation';
import { isRetryableTransferNetworkError } from './transfer-storage';

const MOST_ATTEMPTS = 3;
const RETRY_MS = 500;
/**
 * The longest time that a failed request waits for a connection before it is repeated. A phone that
 * leaves a WiFi or an elevator is offline for some seconds.
 */
const MOST_OFFLINE_MS = 15_000;

export interface NetworkStage<T> {
  /** Resolves when the first request has begun. */
  started: Promise<void>;
  result: Promise<T>;
}

/**
 * Runs a request and repeats it after network errors. The caller may await `started` and `result`
 * later: if they fail before that, it doesn't count as an unhandled error.
 */
export function startTransferNetwork<T>(
  stage: `${'upload' | 'download'}_${'chunk' | 'object'}`,
  work: (onBegun: () => void) => Promise<T>,
  signal: AbortSignal,
): NetworkStage<T> {
  let onBegun = () => {};
  const begun = new Promise<void>((resolve) => {
    onBegun = resolve;
  });
  const result = retryTransferNetwork(stage, () => work(onBegun), signal);
  const started = Promise.race([begun, result.then(() => {})]);
  for (const promise of [started, result]) promise.catch(() => {});
  return { started, result };
}

/**
 * Waits until the request is running. Call this before a long calculation, which would otherwise
 * delay the request.
 */
export async function yieldTransferNetwork(started: Promise<void>): Promise<void> {
  await started;
  await nextTurn();
}

async function retryTransferNetwork<T>(
  stage: string,
  work: () => Promise<T>,
  signal: AbortSignal,
): Promise<T> {
  for (let attempt = 1; ; attempt += 1) {
    assertTransferActive(signal);
    try {
      return await work();
    } catch (error) {
      const { code, status } = Object(error);
      const message = hideUrls(messageOf(error));
      console.warn('[transfer-network] 网络阶段失败:', { stage, attempt, code, status, message });
      assertTransferActive(signal);
      if (attempt === MOST_ATTEMPTS || !isRetryableTransferNetworkError(error)) throw error;
    }
    await untilConnected(signal);
    await waitTransferRetry(attempt * RETRY_MS, signal);
  }
}

async function untilConnected(signal: AbortSignal): Promise<void> {
  const { signal: end, abort, unlink } = linkedController(signal);
  const stop = watchNetwork(({ isConnected }) => {
    if (isConnected !== false) abort();
  });
  await wait(MOST_OFFLINE_MS, end);
  stop();
  unlink();
}
