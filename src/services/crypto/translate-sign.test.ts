import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import { expect, test } from 'vitest';
import { generateSignerKey, verifyPayloadSig } from './account-keys';
import {
  signThirdpartyTranslateRequest,
  signTranslateRequest,
  thirdpartyTranslateSignBytes,
  translateSignBytes,
} from './translate-sign';

const did = new Uint8Array(16).fill(0xdd);
const nonce = new Uint8Array(16).fill(0xee);
const SHA256_ABC = 'ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad';
const tag = (text: string) => bytesToHex(utf8ToBytes(text));
const head = `${'dd'.repeat(16)}0000000000000102${'ee'.repeat(16)}`;

test('lays out what servers rebuild', () => {
  expect(bytesToHex(translateSignBytes(did, 0x102n, nonce, 'zh', '', 'abc'))).toBe(
    `${tag('quenda:translate:v1')}${head}027a6800${SHA256_ABC}`,
  );
  expect(bytesToHex(thirdpartyTranslateSignBytes(did, 0x102n, nonce, 'a', 'b', 'c', 'abc'))).toBe(
    `${tag('quenda:tp:translate:v1')}${head}016101620163${SHA256_ABC}`,
  );
});

test('signs the layout', () => {
  const signer = generateSignerKey();
  const signerPub = bytesToHex(signer.publicKey);
  const own = [did, 1n, nonce, 'zh', 'en', 'abc'] as const;
  const thirdparty = [did, 1n, nonce, 'a', 'b', 'c', 'abc'] as const;
  for (const [bytes, signature] of [
    [translateSignBytes(...own), signTranslateRequest(signer, ...own)],
    [
      thirdpartyTranslateSignBytes(...thirdparty),
      signThirdpartyTranslateRequest(signer, ...thirdparty),
    ],
  ] as const) {
    expect(verifyPayloadSig(signerPub, bytes, signature)).toBe(true);
  }
});

test('takes what fits, and no more', () => {
  const longest = 'é'.repeat(127);
  expect(translateSignBytes(did, 2n ** 64n - 1n, nonce, `${longest}a`, '', '')[59]).toBe(0xff);

  for (const [refuse, message] of [
    [
      () => translateSignBytes(did.slice(1), -1n, did.slice(1), '', '', ''),
      'did 必须为 16 字节，实为 15。',
    ],
    [
      () => translateSignBytes(did, -1n, nonce.slice(1), '', '', ''),
      'nonce 必须为 16 字节，实为 15。',
    ],
    [() => translateSignBytes(did, -1n, nonce, '', '', ''), 'ts 超出 uint64 范围：-1。'],
    [() => translateSignBytes(did, 2n ** 64n, nonce, '', '', ''), /^ts 超出 uint64 范围：/],
    [
      () => translateSignBytes(did, 0n, nonce, '', `${longest}é`, ''),
      /^语种码过长（>255 字节）：é/,
    ],
    [
      () => thirdpartyTranslateSignBytes(did, 0n, nonce, '', '', `${longest}é`, ''),
      /^长度前缀字段过长（>255 字节）：é/,
    ],
  ] as const) {
    expect(refuse).toThrow(message);
  }
});
