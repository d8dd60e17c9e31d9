import { expect, test, vi } from 'vitest';
import { SignalEvent } from '@/services/wire/gen/signal-v1-meeting';
import { createSignalOpener } from './meeting-signals';

test('signals that a server invents cost little, whoever they name', async () => {
  const failure = vi.spyOn(console, 'warn').mockReturnValue();
  const open = vi.fn().mockResolvedValueOnce(null).mockRejectedValue(new Error('false'));
  const openSignal = createSignalOpener({ open }, (did) => did === 'ann', 'rejected');
  for (let sent = 0; sent < 100; sent += 1) {
    for (const did of ['ann', `stranger ${sent}`]) {
      const signal = { envelopes: [{ payload: new Uint8Array() }] };
      openSignal(SignalEvent.fromPartial({ from: { did }, signal }));
    }
  }
  await vi.waitFor(() => expect(failure).toHaveBeenCalledTimes(16));
  await new Promise(setImmediate);
  expect(open).toHaveBeenCalledTimes(17);
});
