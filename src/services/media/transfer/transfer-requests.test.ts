import { expect, test, vi } from 'vitest';
import { createTransferRequests } from './transfer-requests';

test('a download that brings nothing for 30 s is stopped, a slow one is not', async () => {
  vi.useFakeTimers();
  let bring = (_bytes: number) => {};
  let end = (_answer: null) => {};
  const cancel = vi.fn(async () => end(null));
  const io = { assertTransferFile: vi.fn(), removeTransferTemp: vi.fn() };
  const { downloadTransferFile } = createTransferRequests({
    io,
    files: {
      info: () => null,
      upload: vi.fn(),
      download(_url, _file, options) {
        bring = (bytes) => options?.onProgress?.(bytes, 0);
        return { response: new Promise((resolve) => (end = resolve)), cancel };
      },
    },
  });
  const progress = vi.fn();
  const { signal } = new AbortController();
  const download = downloadTransferFile('', 100, progress, { file: () => 'a.bin' }, signal);
  const failure = expect(download).rejects.toMatchObject({
    code: 'ERR_TIMEOUT',
    message: 'video 下载连续 30000ms 无新增字节，已接收 3/100',
  });
  for (const bytes of [1, 2, 3]) {
    await vi.advanceTimersByTimeAsync(29_000);
    bring(bytes);
  }
  expect(cancel).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(29_000);
  bring(3);
  await vi.advanceTimersByTimeAsync(1000);
  await failure;
  expect(progress).toHaveBeenLastCalledWith(0.03);
  expect(io.removeTransferTemp).toHaveBeenCalledWith('a.bin');
  vi.useRealTimers();
});
