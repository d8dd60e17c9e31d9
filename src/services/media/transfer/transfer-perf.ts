import { messageOf } from '@/lib/errors';
import { hideUrls } from '@/lib/hide-urls';

let traces = 0;

export type TransferPerf = ReturnType<typeof startMediaTransferPerf>;

/** Returns functions that log how long each step of a transfer takes. */
export function startMediaTransferPerf(
  kind: 'video' | 'file',
  flow: 'send' | 'receive',
  expectedBytes?: number,
) {
  const tag = kind === 'video' ? '[video-perf]' : '[media-file-perf]';
  traces += 1;
  const trace = { traceId: traces, flow };
  console.info(tag, { ...trace, stage: 'start', expectedBytes });

  const since = (startedAt: number) => Math.round(performance.now() - startedAt);

  function mark(stage: string, startedAt: number, bytes?: number, chunkIndex?: number): void {
    console.info(tag, { ...trace, stage, ms: since(startedAt), bytes, chunkIndex });
  }

  function fail(
    stage: string,
    error: unknown,
    context?: { startedAt: number; bytes: number; chunkIndex: number },
  ): void {
    const { code, status } = Object(error);
    const timing = context && {
      ms: since(context.startedAt),
      bytes: context.bytes,
      chunkIndex: context.chunkIndex,
    };
    const message = hideUrls(messageOf(error));
    console.warn(tag, { ...trace, stage, failed: true, ...timing, code, status, message });
  }

  return {
    mark,
    fail,

    async measure<T>(
      stage: string,
      bytes: number,
      chunkIndex: number,
      work: () => T | Promise<T>,
    ): Promise<T> {
      const startedAt = performance.now();
      try {
        const value = await work();
        mark(stage, startedAt, bytes, chunkIndex);
        return value;
      } catch (error) {
        fail(stage, error, { startedAt, bytes, chunkIndex });
        throw error;
      }
    },
  };
}
