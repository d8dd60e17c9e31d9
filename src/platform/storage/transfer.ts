import type { Transfer } from './file-system';

type Answer = { status: number; body: string };

/** Starts a task that ends when its signal aborts. */
export function startTransfer(task: (signal: AbortSignal) => Promise<Answer>): Transfer {
  const controller = new AbortController();
  const { signal } = controller;
  const response = task(signal).then(
    (answer) => (signal.aborted ? null : answer),
    (error) => {
      if (signal.aborted) return null;
      throw error;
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
