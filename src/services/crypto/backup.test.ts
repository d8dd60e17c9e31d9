import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { describe, expect, test } from 'vitest';
import { generateAccountIk } from './account-keys';
import {
  deriveContentKey,
  deriveHintKey,
  generateWrapKey,
  openBackup,
  openHint,
  sealBackup,
  sealHint,
} from './backup';
import { sealWithNonce } from './nonce-seal';

const wrapKey = generateWrapKey();
const contentKey = deriveContentKey(wrapKey, '');

describe('a backup', () => {
  const ik = generateAccountIk();

  test('gives key and salt back, each time sealed anew', () => {
    const backups = [1, 2].map(() => sealBackup(ik, '12345', contentKey));
    expect(backups[0]?.encBlob).toHaveLength(144);
    expect(backups[0]).not.toEqual(backups[1]);
    for (const backup of backups) {
      expect(openBackup(backup, contentKey)).toEqual({ ik, salt: '12345' });
    }
  });

  test('tells another password from other failures', () => {
    const backup = sealBackup(ik, '12345', deriveContentKey(wrapKey, '口令 '));
    expect(openBackup(backup, deriveContentKey(wrapKey, '口令 ')).ik).toEqual(ik);
    for (const label of ['', '口令']) {
      expect(() => openBackup(backup, deriveContentKey(wrapKey, label))).toThrow(
        expect.objectContaining({ code: 'DECRYPT_FAILED' }),
      );
    }

    const context = new TextEncoder().encode('backup:v1');
    const shortKey = bytesToHex(sealWithNonce(contentKey, ik.secretKey.slice(1), context));
    for (const [encBlob, message] of [
      [shortKey, 'enc_blob 明文长度非法。'],
      ['00'.repeat(24), 'backup 密文长度非法。'],
    ] as const) {
      expect(() => openBackup({ ...backup, encBlob }, contentKey)).toThrow(
        expect.objectContaining({ code: 'INVALID_INPUT', message }),
      );
    }
  });
});

test('derived keys stay what they are: backups outlive every version', () => {
  const key = hexToBytes('0b'.repeat(32));
  expect(
    [deriveContentKey(key, ''), deriveContentKey(key, 'pw'), deriveHintKey(key)].map(bytesToHex),
  ).toEqual([
    '73968fc0d30ae0979db15fa5b9b2c504ca414f7f5d23c954fdcf93f70a1b88c2',
    '62d4cf5de1389999cfaecd62e88bcd1cedb20e85b989983579b4303b44ae399a',
    '90799b7c4ea754179c86bb46d9da69dc121d434ceafb4f419321a8d20a7b1838',
  ]);
});

test('a hint opens for the backup that it belongs to', () => {
  const hintKey = deriveHintKey(wrapKey);
  const sealed = sealHint(hintKey, '\uFEFF第一只猫', 'index');
  expect(openHint(hintKey, sealed, 'index')).toBe('\uFEFF第一只猫');
  expect(() => openHint(hintKey, sealed, 'other')).toThrow(
    expect.objectContaining({
      code: 'HINT_DECRYPT_FAILED',
      message: expect.stringMatching(
        /^口令提示解密失败（HintKey \/ 本人 DID 不匹配或密文被篡改）：./,
      ),
    }),
  );
  for (const [text, message] of [
    [sealed.slice(1), /^hint_enc 非法十六进制：./],
    [sealed.slice(0, 48), /^hint_enc 密文长度非法。$/],
  ] as const) {
    expect(() => openHint(hintKey, text, 'index')).toThrow(
      expect.objectContaining({ code: 'INVALID_INPUT', message: expect.stringMatching(message) }),
    );
  }
});
