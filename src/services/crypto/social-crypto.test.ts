import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import { describe, expect, test } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { generateAccountIk } from './account-keys';
import {
  addGroupKey,
  emptyKeyRing,
  groupMessageAad,
  pruneGroupKeys,
  selectGroupKey,
} from './group-keys';
import { openRemark, sealRemark } from './remark';
import {
  anonSignCanonical,
  anonVerifyCanonical,
  deriveRemarkPdk,
  genGk,
  newGroupKey,
  openContactRemark,
  openGroupKeyWith,
  openGroupText,
  openMyGk,
  pseudonymOf,
  sealContactRemark,
  sealGroupKeyTo,
  sealGroupText,
  sealMyGk,
} from './social-crypto';

const BODY = '00112233445566778899aabbccddeeff';
const DID = canonicalDid(BODY);
const GROUP = 'ffeeddccbbaa99887766554433221100';
const dataKey = deriveRemarkPdk(generateAccountIk());
const failsWith = (code: string) => expect.objectContaining({ code });

describe('a remark', () => {
  test('opens for its contact only', () => {
    const sealed = sealContactRemark(dataKey, '妈妈 🌻', DID);
    expect(sealed).toMatch(/^[A-Za-z0-9+/]+=*$/);
    expect(openContactRemark(dataKey, sealed, DID)).toBe('妈妈 🌻');
    expect(() => openContactRemark(dataKey, sealed, canonicalDid(GROUP))).toThrow(
      failsWith('REMARK_DECRYPT_FAILED'),
    );
  });

  test('is refused when it is none', () => {
    const sealed = sealRemark(dataKey, 'a', 'context');
    expect(openRemark(dataKey, sealed, 'context')).toBe('a');
    expect(() => openRemark(dataKey, sealed.slice(0, 48), 'context')).toThrow(
      'remark_enc 密文长度非法。',
    );
    expect(() => openRemark(dataKey, sealed.slice(1), 'context')).toThrow(
      /^remark_enc 非法十六进制：./,
    );
  });
});

describe('a group', () => {
  const key = newGroupKey();

  test('ties its messages to the key epoch', () => {
    const text = Uint8Array.of(1, 2, 3);
    const { nonce, ciphertext } = sealGroupText(key, text, GROUP, 3);
    expect(openGroupText(key, nonce, ciphertext, GROUP, 3)).toEqual(text);
    expect(() => openGroupText(key, nonce, ciphertext, GROUP, 4)).toThrow(
      failsWith('GROUP_MSG_DECRYPT_FAILED'),
    );
    expect(bytesToHex(groupMessageAad('g', 1))).toBe('670000000000000001');
    for (const epoch of [-1, 0.5]) {
      expect(() => groupMessageAad('g', epoch)).toThrow(
        `key_epoch 必须为非负整数，收到 ${epoch}。`,
      );
    }
  });

  test('keeps its keys in rings that never change', () => {
    const empty = emptyKeyRing();
    const ring = addGroupKey(addGroupKey(empty, 1, key), 2, newGroupKey());
    expect(selectGroupKey(empty, 1)).toBeUndefined();
    expect(pruneGroupKeys(ring, [1, 7])).toEqual(new Map([[1, key]]));
    expect(selectGroupKey(ring, 2)).toHaveLength(32);
    expect(() => addGroupKey(ring, -1, key)).toThrow(failsWith('INVALID_INPUT'));
  });
});

describe('a member without a name', () => {
  const gk = genGk();

  test('signs and receives keys', () => {
    const message = Uint8Array.of(1);
    const signature = anonSignCanonical(gk.sign.secretKey, message);
    expect(anonVerifyCanonical(gk.sign.publicKey, message, signature)).toBe(true);
    expect(anonVerifyCanonical(gk.sign.publicKey, Uint8Array.of(2), signature)).toBe(false);
    expect(anonVerifyCanonical(gk.sign.publicKey, message, signature.slice(1))).toBe(false);

    const key = newGroupKey();
    expect(openGroupKeyWith(gk.box, sealGroupKeyTo(gk.box.publicKey, key))).toEqual(key);
  });

  test('has a pseudonym', () => {
    const bytes = utf8ToBytes('bc');
    expect(pseudonymOf('a', bytes)).toBe('xj4bn');
    expect(pseudonymOf('a', bytes, 60)).toBe(
      'xj4bnp4pahh6uqkbidpf3lrceoyagyndsylxvhfucd7wd4qacwwq',
    );
    expect(() => pseudonymOf('a', bytes, 0)).toThrow('派生序列串长度须为正整数，收到 0。');
  });

  test('comes back on another device', () => {
    const sealed = sealMyGk(dataKey, gk, gk.sign.publicKey, GROUP);
    expect(openMyGk(dataKey, sealed, GROUP)).toEqual({ gk, ownerAnon: gk.sign.publicKey });
    for (const [record, groupId] of [
      [sealed, BODY],
      [sealed.slice(0, 10), GROUP],
    ] as const) {
      expect(() => openMyGk(dataKey, record, groupId)).toThrow(
        failsWith('GROUP_MSG_DECRYPT_FAILED'),
      );
    }
  });
});
