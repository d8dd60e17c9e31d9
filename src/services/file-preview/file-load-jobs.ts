import { logFailure, messageOf } from '@/lib/errors';
import { hideUrls } from '@/lib/hide-urls';
import { createJoinedLoads, type LoadOptions } from '@/lib/joined-loads';
import { createKeyedQueue } from '@/lib/keyed-queue';
import { ServiceError } from '@/services/http/service-error';
import {
  assertTransferActive,
  linkedController,
} from '@/services/media/transfer/transfer-cancellation';
import { isStorageFullError } from '@/services/media/transfer/transfer-storage';
import type { CurrentIdentity, IdentityCapture } from './identity-capture';

type Load = (options: Required<LoadOptions>) => Promise<string>;

/** Loads each file once, even if several screens request it. Stops when the identity changes. */
export function createFileLoadJobs(identity: CurrentIdentity) {
  const jobs = createJoinedLoads<string>(
    () => new ServiceError('ERR_CANCELLED', 'File preview cancelled'),
  );
  // Never runs two loads of the same file at once, because a cancelled one may still write to the
  // same place.
  const inTurn = createKeyedQueue();

  async function run(
    capture: IdentityCapture,
    load: Load,
    { signal: left, onProgress }: Required<LoadOptions>,
  ): Promise<string> {
    const { signal, abort, unlink } = linkedController(left);
    const unsubscribe = identity.subscribeCurrentIdentity(() => {
      if (!capture.isCurrent()) abort();
    });
    try {
      assertTransferActive(signal);
      const file = await load({ signal, onProgress }).catch((error) => {
        throw signal.aborted || isStorageFullError(error) ? error : loadFailure(error);
      });
      capture.assertCurrent();
      assertTransferActive(signal);
      onProgress(1);
      return file;
    } catch (error) {
      const { code = 'FILE_LOAD', status } = Object(error);
      const message = hideUrls(String(error));
      console.warn('[file-media] load_failed', { code, status, message });
      throw error;
    } finally {
      unsubscribe();
      unlink();
    }
  }

  return {
    /** Requests with the same key share one load. */
    async loadFile(
      key: string,
      capture: IdentityCapture,
      { signal, onProgress }: LoadOptions,
      load: Load,
    ): Promise<string> {
      const options = { signal, onProgress: onProgress && guarded(onProgress) };
      const loaded = jobs.load(key, options, (job) => inTurn(key, () => run(capture, load, job)));
      // If the identity has changed, the load fails for its callers, even if the file has arrived.
      return loaded.finally(() => signal?.aborted || capture.assertCurrent());
    },
  };
}

/** An error in one screen's progress callback must not cancel the load for the others. */
const guarded =
  (onProgress: (progress: number) => void) =>
  (progress: number): void => {
    try {
      onProgress(progress);
    } catch (error) {
      logFailure('[file-media] progress_callback_failed', {})(error);
    }
  };

function loadFailure(cause: unknown): ServiceError {
  const { status } = Object(cause);
  return Object.assign(new ServiceError('ERR_FILE_LOAD', messageOf(cause), status), { cause });
}
