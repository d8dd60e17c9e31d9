import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, concatBytes, hexToBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import sodium from 'libsodium-wrappers';
import { describe, expect, test } from 'vitest';
import { ed25519KeyPair, randomBytes, x25519KeyPair } from './primitives';
import { openSealedBox, sealToBox } from './sealed-box';
import {
  openThresholdShare,
  thresholdEphSig,
  thresholdIndexOidc,
  thresholdIndexWallet,
  thresholdWalletChallenge,
} from './threshold';

const message = randomBytes(50);

test('seals and opens as libsodium does', () => {
  const { publicKey, secretKey } = x25519KeyPair();
  const sealed = sealToBox(publicKey, message);
  expect(sealed).toHaveLength(message.length + 48);
  expect(sodium.crypto_box_seal_open(sealed, publicKey, secretKey)).toEqual(message);
  expect(
    openSealedBox({ publicKey, secretKey }, sodium.crypto_box_seal(message, publicKey)),
  ).toEqual(message);
});

describe('a threshold share', () => {
  const ephemeral = ed25519KeyPair();
  const sealShare = (share: Uint8Array) =>
    sodium.crypto_box_seal(share, sodium.crypto_sign_ed25519_pk_to_curve25519(ephemeral.publicKey));

  test('opens with the key that signed the request', () => {
    const y = randomBytes(32);
    expect(openThresholdShare(sealShare(Uint8Array.of(7, ...y)), ephemeral)).toEqual({ x: 7, y });
  });

  test.each([
    [Uint8Array.of(1, ...new Uint8Array(31)), '分片明文长度非法：32（期望 33）。'],
    [Uint8Array.of(1, ...new Uint8Array(33)), '分片明文长度非法：34（期望 33）。'],
    [new Uint8Array(33), '分片求值点 x 不得为 0。'],
  ])('is refused when it is none (%#)', (share, text) => {
    expect(() => openThresholdShare(sealShare(share), ephemeral)).toThrow(
      expect.objectContaining({ code: 'INVALID_INPUT', message: text }),
    );
  });
});

test.each([
  ['without content', sealToBox(x25519KeyPair().publicKey, new Uint8Array()), 'INVALID_INPUT'],
  ['for somebody else', sealToBox(x25519KeyPair().publicKey, message), null],
  ['with a key that agrees on nothing', new Uint8Array(80), null],
])('a box %s fails in code', (_, sealed, code) => {
  expect(() => openSealedBox(x25519KeyPair(), sealed)).toThrow(
    expect.objectContaining({ code: code ?? 'SEALED_BOX_OPEN_FAILED' }),
  );
  expect(() => openThresholdShare(sealed, ed25519KeyPair())).toThrow(
    expect.objectContaining({ code: code ?? 'DECRYPT_FAILED' }),
  );
});

describe('a threshold request', () => {
  const ephemeral = { publicKey: hexToBytes('01'.repeat(32)), secretKey: new Uint8Array(32) };

  test('names its backup', () => {
    expect(thresholdIndexOidc('google', 'sub', 'aud', 'iss')).toEqual(
      sha256(utf8ToBytes('google\0sub\0aud\0iss')),
    );
    expect(thresholdIndexWallet(Uint8Array.of(97))).toEqual(sha256(utf8ToBytes('wallet\0a')));
  });

  test('is signed over a digest', () => {
    const signer = ed25519KeyPair();
    const tag = utf8ToBytes('quenda.threshold.v2/sig_eph');
    const digest = sha256(concatBytes(tag, signer.publicKey, Uint8Array.of(5)));
    const signature = thresholdEphSig(signer, Uint8Array.of(5));
    expect(sodium.crypto_sign_verify_detached(signature, digest, signer.publicKey)).toBe(true);
  });

  test('challenges the wallet', () => {
    const digest = thresholdWalletChallenge(ephemeral, 100, new Uint8Array(16));
    expect(bytesToHex(digest)).toBe(
      '328f93490af90b5810505c1fd2fe144cd9285356a2189015ebbaca12b935bbf2',
    );
    for (const epoch of [-1, 1.5]) {
      expect(() => thresholdWalletChallenge(ephemeral, epoch, new Uint8Array(16))).toThrow(
        `max_epoch 必须为非负整数，收到 ${epoch}。`,
      );
    }
  });
});
