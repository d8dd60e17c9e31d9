import { afterEach, expect, test, vi } from 'vitest';
import { flushLog, resetAppLog, setLogSink } from '@/diagnostics/app-log';
import { newGroupId } from '@/services/groups/normal/group-id';
import { traceKey } from './key-trace';

afterEach(resetAppLog);

test("the production log tells this device's groups apart, but doesn't name them", async () => {
  const write = vi.fn();
  setLogSink({ opened: 'folder', write, exportBundle: vi.fn(), clear: vi.fn() }, 'prod');
  const [walks, masks] = [newGroupId(), newGroupId()];
  traceKey('asked', walks, { epoch: 3 });
  traceKey('given', masks, { epoch: 2, by: 'owner' });
  traceKey('held', walks, { epochs: [3] });
  await flushLog();

  const text: string = write.mock.lastCall?.[1];
  const [, ...events] = text
    .trimEnd()
    .split('\n')
    .map((line) => JSON.parse(line));
  const t = expect.any(Number);
  expect(events).toEqual([
    { t, ev: 'gk.asked', group: 1, epoch: 3 },
    { t, ev: 'gk.given', group: 2, epoch: 2, by: 'owner' },
    { t, ev: 'gk.held', group: 1, epochs: [3] },
  ]);
});
