import { expect, test } from 'vitest';
import { newPaymentFlowId, paymentError } from './payment-trace';
import { ServiceError } from './service-error';

test('two payments at one moment have different ids', () => {
  const [first, second] = [newPaymentFlowId(), newPaymentFlowId()];
  expect(first).toMatch(/^pay-[0-9a-z]+-\d+$/);
  expect(second).not.toBe(first);
});

test.each([
  { error: {}, summary: { errorName: 'UnknownError' } },
  { error: null, summary: { errorName: 'UnknownError' } },
  { error: { name: 'x'.repeat(99), code: -32000 }, summary: { errorName: 'x'.repeat(80) } },
  {
    error: new ServiceError('ERR_SERVER', 'wallet 0x12 holds 3 ETH', 500, 't1'),
    summary: { errorName: 'ServiceError', code: 'ERR_SERVER', status: 500, serverTraceId: 't1' },
  },
])('tells $summary of an error', ({ error, summary }) => {
  expect(paymentError(error)).toEqual(summary);
});
