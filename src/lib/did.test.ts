import { expect, test } from 'vitest';
import { canonicalDid, didHex, isValidDid, shortDid, typedDid } from './did';

const BODY = '0123456789abcdef0123456789abcdef';
const UPPER = BODY.toUpperCase();
const DASHED = '01234567-89AB-CDEF-0123-456789ABCDEF';

test.each([
  [` ${BODY} `, true],
  [` did:zq:${UPPER}\n`, true],
  [`did:pralwen:${BODY}`, true],
  [`DID:ZQ:${BODY}`, false],
  [`did:other:${BODY}`, false],
  [DASHED, false],
  [BODY.slice(1), false],
  [`${BODY}0`, false],
])('people may enter "%s" as a DID: %s', (text, valid) => {
  expect(isValidDid(text)).toBe(valid);
  expect(typedDid(text)).toBe(valid ? `did:zq:${BODY}` : null);
});

test.each([
  { text: DASHED, hex: UPPER },
  { text: `DID:zq:${DASHED}`, hex: UPPER },
  { text: `did:pralwen:${UPPER}`, hex: UPPER },
])('$text has one identity in every form', ({ text, hex }) => {
  expect(didHex(text)).toBe(hex);
  expect(canonicalDid(text)).toBe(`did:zq:${BODY}`);
  expect(shortDid(text)).toBe('012…DEF');
});

test('shows a short body whole, but never hands it to a server', () => {
  expect(shortDid('did:zq:abcdef')).toBe('abcdef');
  expect(() => canonicalDid('ab"cd')).toThrow(/需 32 位 hex\):"ab\\"cd"$/);
});
