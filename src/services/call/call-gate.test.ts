import { expect, test } from 'vitest';
import { didNamed } from '../../../test/did-named';
import { callGateIsNobody, callGateVerdict } from './call-gate';
import { classifyLightPushFailure, isCallGateRejection } from './light-push-failure';

const CALLER = didNamed('1');
const ANYONE = {
  blocked: false,
  scope: 'anyone',
  isContact: false,
  allowlist: [],
  callerDid: CALLER,
} as const;

test.each([
  ['anyone', {}, 'allowed'],
  ['oneself, though blocked', { isSelf: true, blocked: true }, 'allowed'],
  ['a contact', { scope: 'contacts', isContact: true }, 'allowed'],
  ['a stranger, where contacts may', { scope: 'contacts' }, 'denied'],
  ['one on the list', { scope: 'allowlist', allowlist: [CALLER] }, 'allowed'],
  [
    'one on the list, but blocked',
    { scope: 'allowlist', allowlist: [CALLER], blocked: true },
    'denied',
  ],
  ['somebody, where nobody may', { scope: 'allowlist', isContact: true }, 'denied'],
  ['somebody, under a rule of a later version', { scope: 'friends' as 'anyone' }, null],
] as const)('%s calls', (_name, caller, verdict) => {
  expect(callGateVerdict({ ...ANYONE, ...caller })).toBe(verdict);
});

test('an empty list lets nobody call', () => {
  expect(callGateIsNobody('allowlist', [])).toBe(true);
  expect(callGateIsNobody('allowlist', [CALLER])).toBe(false);
  expect(callGateIsNobody('contacts', [])).toBe(false);
});

test.each([
  [new Error('lightpush: ERR_CONN_RATE_LIMITED'), 'conn-rate-limited'],
  ['ERR_BAD_REQUEST after ERR_RATE_LIMITED', 'rate-limited'],
  [new Error('403 ERR_CALL_NOT_ALLOWED'), 'call-not-allowed'],
  [undefined, 'unknown'],
])('a relay refuses with %s', (error, failure) => {
  expect(classifyLightPushFailure(error)).toBe(failure);
  expect(isCallGateRejection(error)).toBe(failure === 'call-not-allowed');
});
