import { logFailure, messageOf } from '@/lib/errors';
import { hideUrls } from '@/lib/hide-urls';
import { ServiceError } from '@/services/http/service-error';
import { assertTransferActive } from '@/services/media/transfer/transfer-cancellation';
import { isStorageFullError } from '@/services/media/transfer/transfer-storage';
import type { CurrentIdentity, IdentityCapture } from './identity-capture';

export interface LoadOptions {
  signal?: AbortSignal;
  /** From 0 to 1, never less than before. */
  onProgress?(progress: number): void;
}

interface FileLoadJob {
  controller: AbortController;
  consumers: Set<LoadOptions>;
  progress: number;
  settled: boolean;
  file: Promise<string>;
}

type Load = (options: Required<LoadOptions>) => Promise<string>;

/**
 * Whoever asks for a file that is being loaded joins in. The job ends when the last of them leaves,
 * or when the identity changes.
 */
export function createFileLoadJobs(identity: CurrentIdentity) {
  const jobs = new Map<string, FileLoadJob>();

  function start(key: string, capture: IdentityCapture, load: Load): FileLoadJob {
    const controller = new AbortController();
    const { signal } = controller;
    const unsubscribe = identity.subscribeCurrentIdentity(() => {
      if (!capture.isCurrent()) controller.abort();
    });

    function onProgress(progress: number): void {
      if (signal.aborted) return;
      job.progress = Math.max(job.progress, progress);
      for (const consumer of job.consumers) tell(consumer, job.progress);
    }

    async function run(): Promise<string> {
      // The job is in the table first.
      await null;
      try {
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
        job.settled = true;
        unsubscribe();
        if (jobs.get(key) === job) jobs.delete(key);
      }
    }

    const job: FileLoadJob = {
      ...{ controller, consumers: new Set(), progress: 0, settled: false },
      file: run(),
    };
    jobs.set(key, job);
    return job;
  }

  async function join(
    job: FileLoadJob,
    capture: IdentityCapture,
    options: LoadOptions,
  ): Promise<string> {
    const { signal } = options;
    let onAbort = () => {};
    const left = new Promise<never>((_, reject) => {
      onAbort = () => reject(new ServiceError('ERR_CANCELLED', 'File preview cancelled'));
    });
    job.consumers.add(options);
    signal?.addEventListener('abort', onAbort, { once: true });
    if (signal?.aborted) onAbort();
    else tell(options, job.progress);
    try {
      const file = await Promise.race([left, job.file]);
      capture.assertCurrent();
      assertTransferActive(signal);
      return file;
    } catch (error) {
      if (!signal?.aborted) capture.assertCurrent();
      throw error;
    } finally {
      signal?.removeEventListener('abort', onAbort);
      job.consumers.delete(options);
      if (!job.settled && job.consumers.size === 0) job.controller.abort();
    }
  }

  return {
    /** Jobs with one key are the same. */
    async loadFile(
      key: string,
      capture: IdentityCapture,
      options: LoadOptions,
      load: Load,
    ): Promise<string> {
      // One that was given up still writes where the next would write.
      for (let job = jobs.get(key); job?.controller.signal.aborted; job = jobs.get(key)) {
        await job.file.catch(({ code }) => {
          console.warn('[file-media] cancelled_job_settled', { code });
        });
        capture.assertCurrent();
        assertTransferActive(options.signal);
      }
      return join(jobs.get(key) ?? start(key, capture, load), capture, { ...options });
    },
  };
}

function tell({ onProgress }: LoadOptions, progress: number): void {
  try {
    onProgress?.(progress);
  } catch (error) {
    logFailure('[file-media] progress_callback_failed', {})(error);
  }
}

function loadFailure(cause: unknown): ServiceError {
  const { status } = Object(cause);
  return Object.assign(new ServiceError('ERR_FILE_LOAD', messageOf(cause), status), { cause });
}
