import { bytesToHex } from '@noble/hashes/utils.js';
import { expect, test } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { computeInstallTag } from './create-install-tag';

const DID = canonicalDid('00112233445566778899aabbccddeeff');
const INSTALL_ID = '0f'.repeat(16);

test('names an identity on one installation, whose id may be in any case', () => {
  const tag = bytesToHex(computeInstallTag(DID, INSTALL_ID));
  expect(tag).toBe('10fb7a60a535dd4c935df625b9167006d6a88d191c3905353be2f94a801123fb');
  expect(bytesToHex(computeInstallTag(DID, INSTALL_ID.toUpperCase()))).toBe(tag);
});

test('wants 16 bytes of each', () => {
  expect(() => computeInstallTag(DID, INSTALL_ID.slice(0, -1))).toThrow(
    'installTag: want a 16-byte DID and install id, got 16 and 15',
  );
});
