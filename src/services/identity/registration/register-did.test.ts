import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { CodedError } from '@/lib/errors';
import { didNamed } from '../../../../test/did-named';
import type { RegisterBody } from './register-body';
import { registerDIDIdempotent } from './register-did';

const unconfirmed = new CodedError('ERR_PAYMENT_NOT_CONFIRMED', 'there is no such payment');

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function register(
  storeRegisterDID: () => Promise<{ registeredAt: string }>,
  expectRecoverable = async () => {},
) {
  const storeGetAccountIK = async () => ({ accountIkPub: '', valid: false });
  const body = {} as RegisterBody;
  const store = { storeRegisterDID, storeGetAccountIK };
  return registerDIDIdempotent(store, didNamed('1'), body, 'ik', expectRecoverable);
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

test('a fee that comes late is left for the attempt that has replaced the backup', async () => {
  const taken = new CodedError('ERR_OTHER_ACCOUNT');
  const storeRegisterDID = vi.fn(() => Promise.reject(unconfirmed));
  const ended = expect(register(storeRegisterDID, () => Promise.reject(taken))).rejects.toBe(taken);
  await vi.advanceTimersByTimeAsync(10_000);
  await ended;
  expect(storeRegisterDID).toHaveBeenCalledOnce();
});
