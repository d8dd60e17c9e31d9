import { afterEach, expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { setAppState } from '@/platform/app-state.node';
import { createKeyRecoveries } from './key-recoveries';

const ANN = canonicalDid('a1'.repeat(16));
const GROUP = 'a'.repeat(32);

afterEach(() => {
  vi.useRealTimers();
  setAppState('active');
});

function setUp() {
  vi.useFakeTimers();
  const recoveries = createKeyRecoveries({
    account: { session: () => ({ did: ANN }) },
    groupStore: { setGroupRecovering() {} },
  } as never);
  const looks: number[] = [];
  const start = Date.now();
  const look = async (members?: number) => {
    looks.push((Date.now() - start) / 1000);
    recoveries.lookAgain(GROUP, () => look(members), members);
  };
  return { ...recoveries, look, looks };
}

test.each([
  { members: 3, expected: [0, 31, 93, 213, 333] },
  { members: 500, expected: [0, 31, 93, 217, 465] },
])('a missing key is looked for ever more rarely, among $members', async (row) => {
  const { look, looks } = setUp();
  await look(row.members);
  await vi.advanceTimersByTimeAsync(480_000);
  expect(looks.slice(0, 5)).toEqual(row.expected);
});

test('nobody looks in the background, or once the key is here', async () => {
  const { clearKeyRecovery, look, looks } = setUp();
  await look();
  setAppState('background');
  await vi.advanceTimersByTimeAsync(60_000);
  setAppState('active');
  await look();
  clearKeyRecovery(GROUP);
  await vi.advanceTimersByTimeAsync(600_000);
  expect(looks).toEqual([0, 60]);
});

test('a look that is due waits for nobody who looked a moment ago', async () => {
  const { lookAgain, run } = setUp();
  const recover = vi.fn(async () => {});
  lookAgain(GROUP, () => run(ANN, GROUP, recover));
  await vi.advanceTimersByTimeAsync(25_000);
  await run(ANN, GROUP, recover);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(recover).toHaveBeenCalledTimes(2);
});
