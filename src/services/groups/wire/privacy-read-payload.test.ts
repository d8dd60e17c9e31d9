import { expect, test } from 'vitest';
import { decodePrivacyReadPayload, encodePrivacyReadPayload } from './privacy-read-payload';

const GROUP = '00112233445566778899aabbccddeeff';
const KEY = new Uint8Array(32).fill(7);
const NONCE = new Uint8Array(24).fill(1);
const MARKS = [{ signPubHex: 'ab'.repeat(32), seq: 7 }];

const encode = (references: string[]) =>
  encodePrivacyReadPayload(GROUP, MARKS, { key: KEY, epoch: 3, references }, NONCE);

test('the layout never changes', () => {
  const { ciphertext } = encode(['cd'.repeat(32)]);
  const text = 'kelbo:private-read:v1';
  expect(ciphertext).toHaveLength(40 + 40 + 80);
  expect(ciphertext.subarray(32, 40)).toEqual(Uint8Array.of(0, 0, 0, 0, 0, 0, 0, 7));
  expect(new TextDecoder().decode(ciphertext.subarray(40, 61))).toBe(text);
});

test.each(['CD'.repeat(32), 'cd'.repeat(31), ''])('refuses the reference "%s"', (reference) => {
  expect(() => encode(reference ? [reference] : [])).toThrow('ERR_PRIVACY_READ_LENGTH');
});

test('damaged payloads are refused, and marks without a number skipped', () => {
  const payload = encode(['cd'.repeat(32)]);
  const { ciphertext } = payload;
  const decode = (bytes: Uint8Array) =>
    decodePrivacyReadPayload(GROUP, { ...payload, ciphertext: bytes });

  expect(decode(ciphertext)?.exact?.ciphertext).toHaveLength(48);
  expect(decode(ciphertext.subarray(0, 41))).toBeNull();
  expect(decode(ciphertext.subarray(0, 120))).toBeNull();
  expect(decode(Uint8Array.from(ciphertext).fill(1, 159))).toBeNull();
  const skipped = Uint8Array.from(ciphertext).fill(0, 0, 40);
  expect(decode(skipped)).toMatchObject({ marks: [], exact: { epoch: 3 } });
});
