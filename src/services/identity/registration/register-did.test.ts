import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { CodedError } from '@/lib/errors';
import { didNamed } from '../../../../test/did-named';
import type { RegisterBody } from './register-body';
import { registerDIDIdempotent } from './register-did';

const unconfirmed = new CodedError('ERR_PAYMENT_NOT_CONFIRMED', 'there is no such payment');

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function register(storeRegisterDID: () => Promise<{ registeredAt: string }>) {
  const storeGetAccountIK = vi.fn();
  const body = {} as RegisterBody;
  return registerDIDIdempotent({ storeRegisterDID, storeGetAccountIK }, didNamed('1'), body, 'ik');
}

test('a payment that the store sees a minute later is asked for no second time', async () => {
  const paidAt = Date.now() + 60_000;
  const storeRegisterDID = vi.fn(async () => {
    if (Date.now() < paidAt) throw unconfirmed;
    return { registeredAt: '1' };
  });
  const registered = register(storeRegisterDID);
  await vi.advanceTimersByTimeAsync(60_000);
  await registered;
  expect(storeRegisterDID).toHaveBeenCalledTimes(7);
});

test('one that never comes is refused after some minutes', async () => {
  const refused = expect(register(() => Promise.reject(unconfirmed))).rejects.toBe(unconfirmed);
  await vi.advanceTimersByTimeAsync(180_000);
  await refused;
});
