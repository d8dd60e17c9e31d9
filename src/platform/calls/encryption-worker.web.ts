import { CodedError } from '@/lib/errors';
import { pause } from '@/lib/wait';
import { lostWorkers } from '@/platform/lost-workers.web';

const ATTEMPTS = 4;
const RETRY_MS = 500;

/** The worker of the next room. It already runs. */
let next: Worker | undefined;
let starting: Promise<void> | undefined;

/**
 * Resolves when a worker is ready to encrypt the next room. Rooms need one that runs: if its script
 * can't be fetched, they connect all the same, but nobody hears anything.
 */
export function prepareEncryptionWorker(): Promise<void> {
  starting ??= startWorker().then(
    (worker) => {
      next = worker;
    },
    (error) => {
      starting = undefined;
      throw error;
    },
  );
  return starting;
}

/** Hands out the prepared worker only once, because each room needs its own. */
export function takeEncryptionWorker(): Worker {
  if (!next) throw new CodedError('ERR_MEDIA_NOT_LOADED', 'No encryption worker was prepared');
  const worker = next;
  next = undefined;
  starting = undefined;
  return worker;
}

async function startWorker(): Promise<Worker> {
  for (let attempt = 1; ; attempt += 1) {
    const worker = new Worker(
      new URL('./sfu-media.worker', import.meta.url),
      // In isolated pages the bundler's code starts workers by `importScripts`, which modules don't
      // have.
      /* @vite-ignore */ { type: crossOriginIsolated ? 'classic' : 'module' },
    );
    const isRunning = await new Promise<boolean>((resolve) => {
      worker.onmessage = () => resolve(true);
      worker.onerror = () => resolve(false);
    });
    if (isRunning) return worker;

    worker.terminate();
    lostWorkers.tell();
    console.warn('[livekit] encryption worker not loaded, attempt', attempt);
    if (attempt === ATTEMPTS) {
      throw new CodedError('ERR_MEDIA_NOT_LOADED', 'The encryption worker could not be loaded');
    }
    await pause(RETRY_MS * attempt);
  }
}
