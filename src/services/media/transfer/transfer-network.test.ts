import { expect, test, vi } from 'vitest';
import { CodedError } from '@/lib/errors';
import type { NetworkReport } from '@/platform/network';
import { startTransferNetwork } from './transfer-network';

const report: NetworkReport = {
  ...{ type: 'none', isConnected: false, isInternetReachable: null, ipAddress: '', subnet: '' },
};
let tell = (_report: NetworkReport) => {};

vi.mock('@/platform/network', () => ({
  watchNetwork(listener: typeof tell) {
    tell = listener;
    listener(report);
    return () => {};
  },
}));

test('a phone that is without a line for a while spends no attempts on it', async () => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockReturnValue();
  const work = vi.fn(async () => 'sent');
  work.mockRejectedValueOnce(new CodedError('ERR_NETWORK', 'offline'));
  const { result } = startTransferNetwork('upload_chunk', work, new AbortController().signal);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(work).toHaveBeenCalledOnce();
  tell({ ...report, isConnected: true });
  await vi.advanceTimersByTimeAsync(500);
  expect(await result).toBe('sent');
});
