import { expect, test } from 'vitest';
import {
  cumulativePayment,
  matchPayment,
  registrationMinimumRaw,
  type ScanTransfer,
} from './payment-match';

const NOW = 1_700_000_000;
const terms = { payer: '0xAA', to: '0xBB', token: '0xCC', minimum: '100000', nowSeconds: NOW };

let transfers = 0;
const paid = (amount: string, changes: Partial<ScanTransfer> = {}): ScanTransfer => ({
  tx_hash: `0x${String(++transfers).padStart(64, '0')}`,
  log_index: 0,
  from: '0xaa',
  to: '0xbb',
  token: '0xcc',
  amount,
  confirmations: 0,
  block_time: NOW - 60,
  ...changes,
});

test('smaller payments add up to the fee', () => {
  const [first, second] = [paid('50000'), paid('50000', { block_time: NOW - 1800 })];
  const result = cumulativePayment([first, second, { ...first }], terms);
  expect(result).toEqual({ totalRaw: '100000', eligibleCount: 2, selected: first });
  expect(cumulativePayment([first], terms)).toEqual({ totalRaw: '50000', eligibleCount: 1 });
});

test.each<[string, Partial<ScanTransfer>]>([
  ['from somebody else', { from: '0xab' }],
  ['to somebody else', { to: '0xbc' }],
  ['of another token', { token: '0xcd' }],
  ['that is too old', { block_time: NOW - 1801 }],
  ['from the future', { block_time: NOW + 10 }],
  ['of nothing', { amount: '0' }],
  ['of too many digits', { amount: '1'.repeat(79) }],
  ['of more than a chain can hold', { amount: String(2n ** 256n) }],
  ['without a true hash', { tx_hash: '0x12' }],
  ['at no place', { log_index: 0.5 }],
  ['that was never seen', { confirmations: -1 }],
])('a payment %s does not count', (_, changes) => {
  expect(cumulativePayment([paid('100000', changes)], terms).eligibleCount).toBe(0);
});

test('believes no service that contradicts itself', () => {
  const payment = paid('100000');
  const twice = [payment, { ...payment, amount: '200000' }];
  expect(cumulativePayment(twice, terms)).toEqual({ totalRaw: '0', eligibleCount: 0 });
  const { to: _, ...incomplete } = paid('100000', { from: '0xab' });
  expect(() => cumulativePayment([payment, incomplete as ScanTransfer], terms)).toThrow();
});

test('finds one payment by its receiver, token and exact amount', () => {
  const payments = [paid('1', { to: '0xbc' }), paid('2', { token: '0xcd' }), paid('3'), paid('4')];
  const amountOf = (filter: object) => matchPayment(payments, '0xBB', filter)?.amount;
  expect(amountOf({})).toBe('2');
  expect(amountOf({ token: '0xCC' })).toBe('3');
  expect(amountOf({ token: '0xcc', amountRaw: '4' })).toBe('4');
  expect(amountOf({ amountRaw: '04' })).toBeUndefined();
});

test('the fee depends on chain and token', () => {
  const usdt = '0xDAC17F958D2EE523A2206206994597C13D831EC7';
  expect(registrationMinimumRaw('ETH', usdt)).toBe('100000');
  expect(registrationMinimumRaw('bsc', usdt)).toBeUndefined();
  expect(registrationMinimumRaw('constructor', undefined)).toBeUndefined();
});
