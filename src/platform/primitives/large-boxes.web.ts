import type * as Phones from './large-boxes';
import type { Answer, Task } from './large-boxes.worker';

interface Helper {
  worker: Worker;
  /** Rejects when the worker can't be loaded. */
  failure: Promise<never>;
}

let helper: Helper | undefined;

export const largeBoxes: typeof Phones.largeBoxes = {
  seal: (bytes, options) => run({ method: 'seal', bytes, options }),
  open: (bytes, options) => run({ method: 'open', bytes, options }),
  // The browser's own is several times as fast, and has a thread of its own.
  sha256: async (data) =>
    new Uint8Array(await crypto.subtle.digest('SHA-256', new Uint8Array(data))),
};

async function run(task: Task): Promise<Uint8Array> {
  helper ??= startWorker();
  const { worker, failure } = helper;
  const { port1, port2 } = new MessageChannel();
  try {
    const answered = new Promise<Answer>((resolve) => {
      port1.onmessage = ({ data }: MessageEvent<Answer>) => resolve(data);
    });
    worker.postMessage(task, [port2]);
    const answer = await Promise.race([answered, failure]);
    if ('error' in answer) throw new Error(answer.error);
    return answer.bytes;
  } finally {
    port1.close();
  }
}

function startWorker(): Helper {
  const worker = new Worker(
    new URL('./large-boxes.worker', import.meta.url),
    // In isolated pages the bundler starts it by `importScripts`, which modules don't have.
    /* @vite-ignore */ { type: crossOriginIsolated ? 'classic' : 'module' },
  );
  const failure = new Promise<never>((_, reject) => {
    worker.onerror = () => {
      helper = undefined;
      reject(new Error('The worker that seals large files could not be loaded.'));
    };
  });
  failure.catch(() => {});
  return { worker, failure };
}
