import { lostWorkers } from '@/platform/lost-workers.web';
import type * as Phones from './large-boxes';
import type { Answer, Task } from './large-boxes.worker';

interface Helper {
  worker: Worker;
  /** Rejects if the worker, which encrypts and decrypts large files, can't be loaded. */
  failure: Promise<never>;
}

let helper: Helper | undefined;

export const largeBoxes: typeof Phones.largeBoxes = {
  async seal(plaintext, options) {
    const { bytes, sha256 } = await run({ bytes: plaintext, options });
    if (!bytes) throw new Error('The worker has sealed nothing.');
    return { bytes, sha256 };
  },
  open: (bytes, sha256, options) => run({ bytes, sha256, options }),
};

async function run(task: Task) {
  helper ??= startWorker();
  const { worker, failure } = helper;
  const { port1, port2 } = new MessageChannel();
  try {
    const answered = new Promise<Answer>((resolve) => {
      port1.onmessage = ({ data }: MessageEvent<Answer>) => resolve(data);
    });
    const { bytes, options } = task;
    // If the bytes are part of a larger buffer, transferring them would take away the whole buffer.
    const isWhole = bytes.byteLength === bytes.buffer.byteLength;
    worker.postMessage(task, options.consume && isWhole ? [port2, bytes.buffer] : [port2]);
    const answer = await Promise.race([answered, failure]);
    if ('error' in answer) throw new Error(answer.error);
    return answer;
  } finally {
    port1.close();
  }
}

function startWorker(): Helper {
  const worker = new Worker(
    new URL('./large-boxes.worker', import.meta.url),
    // In isolated pages the bundler's code starts workers by `importScripts`, which modules don't
    // have.
    /* @vite-ignore */ { type: crossOriginIsolated ? 'classic' : 'module' },
  );
  const failure = new Promise<never>((_, reject) => {
    worker.onerror = () => {
      helper = undefined;
      lostWorkers.tell();
      reject(new Error('The worker that seals large files could not be loaded.'));
    };
  });
  failure.catch(() => {});
  return { worker, failure };
}
