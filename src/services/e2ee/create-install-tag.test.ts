import { bytesToHex } from '@noble/hashes/utils.js';
import { expect, test } from 'vitest';
import { computeInstallTag } from './create-install-tag';

const DID = 'did:zq:00112233445566778899aabbccddeeff';
const INSTALL_ID = '0f'.repeat(16);

test('names an identity on one installation, in any case', () => {
  const tag = bytesToHex(computeInstallTag(DID, INSTALL_ID));
  expect(tag).toBe('10fb7a60a535dd4c935df625b9167006d6a88d191c3905353be2f94a801123fb');
  expect(bytesToHex(computeInstallTag(DID.toUpperCase(), INSTALL_ID.toUpperCase()))).toBe(tag);
});

test('wants 16 bytes of each', () => {
  expect(() => computeInstallTag(DID.slice(0, -1), INSTALL_ID)).toThrow(
    'installTag: want a 16-byte DID and install id, got 15 and 16',
  );
});
