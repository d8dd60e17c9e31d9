import { expect, test, vi } from 'vitest';
import { startUpload } from './transfer';

const SENT = { status: 200, body: '' };

function setUp() {
  vi.useFakeTimers();
  let finish = () => {};
  const upload = startUpload(
    undefined,
    (signal) =>
      new Promise((resolve, reject) => {
        finish = () => resolve(SENT);
        signal.addEventListener('abort', () => reject(signal.reason));
      }),
  );
  return { upload, finish: () => finish() };
}

test('an upload of which nothing is heard for two minutes is given up', async () => {
  const { upload } = setUp();
  const failure = expect(upload.response).rejects.toMatchObject({ code: 'ERR_TIMEOUT' });
  await vi.advanceTimersByTimeAsync(120_000);
  await failure;
  vi.useRealTimers();
});

test('what the system sent while the app slept is no failure when it wakes', async () => {
  const { upload, finish } = setUp();
  // While the app is in the background no timer runs. When it returns, all overdue timers fire at
  // once.
  vi.setSystemTime(Date.now() + 10 * 60_000);
  await vi.advanceTimersByTimeAsync(120_000);
  finish();
  expect(await upload.response).toEqual(SENT);
  vi.useRealTimers();
});
