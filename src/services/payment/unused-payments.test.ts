import { expect, test, vi } from 'vitest';
import { keyValue } from '@/platform/storage/key-value';

const USED = `0x${'5A'.repeat(32)}`;

/** Loads the module as a new start of the app does. Only what was stored is left. */
async function restart() {
  vi.resetModules();
  vi.doMock('@/platform/storage/key-value', () => ({ keyValue }));
  return import('./unused-payments');
}

test('a used payment is known after a restart, and forgotten when it is no longer listed', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  const before = await restart();
  await before.dropPayment({ payer: '0xfe', txHash: USED });

  const after = await restart();
  const isUsed = await after.usedPayments();
  expect([isUsed(USED.toLowerCase()), isUsed('0x00')]).toEqual([true, false]);

  vi.setSystemTime(Date.now() + 31 * 60_000);
  await after.usedPayments();
  expect(await keyValue.keys()).toEqual([]);
});
