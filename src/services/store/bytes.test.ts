import { expect, test } from 'vitest';
import {
  b64ToBytes,
  b64ToHex,
  bytesToB64,
  decToBytesBE,
  didBody,
  hexToB64,
  u64BE,
  utf8ToB64,
} from './bytes';

test('base64', () => {
  expect(hexToB64('0XFBff00')).toBe('+/8A');
  expect(hexToB64('0102')).toBe('AQI=');
  expect(utf8ToB64('你好')).toBe('5L2g5aW9');
  expect(b64ToHex('AQI')).toBe('0102');
  expect(b64ToBytes('')).toEqual(new Uint8Array());

  const file = Buffer.from(Uint8Array.from({ length: 100_000 }, (_, place) => (place * 31) % 251));
  expect(bytesToB64(file)).toBe(file.toString('base64'));
  expect(file.equals(b64ToBytes(file.toString('base64')))).toBe(true);
});

test('numbers', () => {
  expect(u64BE(1)).toEqual(Uint8Array.of(0, 0, 0, 0, 0, 0, 0, 1));
  expect(u64BE(2n ** 64n + 258n)).toEqual(Uint8Array.of(0, 0, 0, 0, 0, 0, 1, 2));
  expect(u64BE('1700000000000')).toEqual(u64BE(1_700_000_000_000));
  expect(decToBytesBE('258', 4)).toEqual(Uint8Array.of(0, 0, 1, 2));
});

test('the body of a DID', () => {
  expect(didBody('DID:ZQ:0fA1')).toBe('0fA1');
  expect(didBody('0fA1')).toBe('0fA1');
});
