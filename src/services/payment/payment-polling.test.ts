import { expect, test, vi } from 'vitest';
import { activate } from '@/core/runtime';
import { ServiceError } from '@/services/http/service-error';
import type { ScanTransfer } from './payment-match';
import { createPaymentPolling } from './payment-polling';

const NOW = 1_700_000_000_000;
const core = {};

const payment: ScanTransfer = {
  tx_hash: `0x${'1'.repeat(64)}`,
  log_index: 3,
  from: '0xaa',
  to: '0xbb',
  token: '0xcc',
  amount: '100000',
  confirmations: 1,
  block_time: NOW / 1000 - 5,
};

const request = {
  chain: 'eth',
  payer: '0xaa',
  to: '0xbb',
  token: '0xcc',
  minimumTotalRaw: '100000',
  diagnosticId: 'flow',
};

const cutOff = new ServiceError('ERR_TIMEOUT', '');

/**
 * The simulated clock advances while the polling waits. After `fallAsleep`, which simulates a
 * sleeping phone, it also advances during the next request.
 */
function setUp(...replies: (ScanTransfer[] | Error)[]) {
  let asleepMs = 0;
  let now = NOW;
  const traces: (Record<string, unknown> & { stage: string })[] = [];
  const trace = (_: string, fields: object) => traces.push(fields as (typeof traces)[number]);
  // `activate` warns that the test's core replaces the app's own, which the imports above have
  // started.
  vi.spyOn(console, 'warn').mockReturnValue();
  activate(core, { log: { trace } } as never);
  const getRecentTransfers = vi.fn(async () => {
    now += asleepMs;
    asleepMs = 0;
    const reply = replies.shift() ?? [];
    if (reply instanceof Error) throw reply;
    return { transfers: reply };
  });
  const { waitForIncomingPayment } = createPaymentPolling({
    environment: { appEnv: 'test', networkEnv: 'mainnet', scanBaseUrl: 'https://scan.example' },
    getRecentTransfers,
    serverTimeNow: () => now,
    monotonicNow: () => now,
    async sleep(ms) {
      now += ms;
    },
  });
  const stages = () => traces.map(({ stage }) => stage.replace('scan.', ''));
  return {
    ...{ waitForIncomingPayment, getRecentTransfers, traces, stages },
    elapsed: () => now - NOW,
    fallAsleep(ms: number) {
      asleepMs = ms;
    },
  };
}

test('asks until the fee is there, whatever goes wrong meanwhile', async () => {
  const { waitForIncomingPayment, getRecentTransfers, traces, stages, elapsed } = setUp(
    new ServiceError('ERR_SERVER', 'busy', 500),
    [{} as ScanTransfer],
    [payment],
  );
  expect(await waitForIncomingPayment(request)).toEqual(payment);
  expect(elapsed()).toBe(8000);
  expect(getRecentTransfers).toHaveBeenCalledWith({
    chain: 'eth',
    payer: '0xaa',
    windowSeconds: 1800,
  });
  const found = ['request', 'total', 'poll', 'candidate', 'selected', 'end'];
  expect(stages()).toEqual(['start', 'request', 'error', 'request', 'error', ...found]);
  expect(traces.at(-1)).toMatchObject({ flowId: 'flow', outcome: 'selected', elapsedMs: 8000 });
});

test.each([
  ['is cut off', [cutOff]],
  ['is cut off twice', [cutOff, cutOff]],
  ['is answered from before', [[]]],
])('a payment made while the phone slept is found, though the question %s', async (_, replies) => {
  const { waitForIncomingPayment, fallAsleep } = setUp(...replies, [payment]);
  fallAsleep(600_000);
  expect(await waitForIncomingPayment(request)).toEqual(payment);
});

test('traces fifty candidates of a long list', async () => {
  const others = Array.from({ length: 120 }, () => ({ ...payment, to: '0xdd' }));
  const { waitForIncomingPayment, traces, stages } = setUp(others, [payment]);
  await waitForIncomingPayment({ ...request, minimumTotalRaw: undefined, amountRaw: '100000' });
  expect(stages().filter((stage) => stage === 'candidate')).toHaveLength(51);
  expect(traces.find(({ stage }) => stage === 'scan.poll')).toMatchObject({
    candidateCount: 120,
    omittedCandidates: 70,
    selectedIndex: -1,
  });
});

test.each([
  ['the chain is unknown', {}, 'ERR_UNKNOWN_CHAIN', 0],
  ['nothing comes', { chain: 'bsc' }, 'ERR_TIMEOUT', 180_000],
  ['it is cancelled', { signal: { cancelled: true } }, 'ERR_CANCELLED', 0],
  ['there is no token', { token: undefined }, 'ERR_BAD_REQUEST', 0],
  ['the fee is nothing', { minimumTotalRaw: '0' }, 'ERR_BAD_REQUEST', 0],
])('gives up when %s', async (_, changes, code, ms) => {
  const unknown = new ServiceError('ERR_UNKNOWN_CHAIN', 'no such chain', 400);
  const { waitForIncomingPayment, elapsed } = setUp(...('chain' in changes ? [] : [unknown]));
  const waited = waitForIncomingPayment({ ...request, ...changes });
  await expect(waited).rejects.toMatchObject({ code });
  expect(elapsed()).toBe(ms);
});

test('gives up in time when nobody answers', async () => {
  const { waitForIncomingPayment, elapsed } = setUp(...Array(99).fill(cutOff));
  await expect(waitForIncomingPayment(request)).rejects.toMatchObject({ code: 'ERR_TIMEOUT' });
  expect(elapsed()).toBe(180_000);
});
