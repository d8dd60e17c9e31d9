import { bytesToHex } from '@noble/hashes/utils.js';
import { describe, expect, test } from 'vitest';
import {
  decodeMeetingId,
  deriveSframeSender,
  deriveSframeSenderKey,
  encodeMeetingId,
  generateMeetingId,
} from './meeting-keys';

const DID = 'did:zq:00112233445566778899aabbccddeeff';

describe('a meeting id', () => {
  test('is unpadded base64url', () => {
    for (let length = 0; length < 20; length++) {
      const bytes = generateMeetingId()
        .map((byte) => byte | 0xc0)
        .slice(0, length);
      const text = encodeMeetingId(bytes);
      expect(text).toBe(Buffer.from(bytes).toString('base64url'));
      expect(decodeMeetingId(text)).toEqual(bytes);
    }
    expect(decodeMeetingId('A'.repeat(23))).toHaveLength(17);
  });

  test.each([
    ['A'.repeat(21), 'base64url 长度非法（len % 4 === 1）：21。'],
    ['AA==', 'base64url 含非法字符："="。'],
    ['AA+A', 'base64url 含非法字符："+"。'],
  ])('is not %s', (text, message) => {
    expect(() => decodeMeetingId(text)).toThrow(
      expect.objectContaining({ code: 'INVALID_INPUT', message }),
    );
  });
});

describe("a sender's media key", () => {
  const secret = new Uint8Array(32).fill(0x0b);
  const meetingId = new Uint8Array(16).fill(2);

  test('is the same for every participant, in every generation', () => {
    const { key, keyIndex } = deriveSframeSender(secret, meetingId, DID, 255);
    expect(keyIndex).toBe(255);
    expect(bytesToHex(key)).toBe(
      'ed4ae6327b9323682d77c545742e56208603fadd651863130e359c03d0927a0b',
    );
    expect(deriveSframeSender(secret, meetingId, DID, 256)).toEqual({ key, keyIndex: 0 });
    expect(deriveSframeSender(secret, meetingId, DID.toUpperCase(), 0).key).not.toEqual(key);
  });

  test.each([
    [
      () => deriveSframeSender(new Uint8Array(), meetingId, DID, -1),
      'generation 必须为非负整数，收到 -1。',
    ],
    [
      () => deriveSframeSender(new Uint8Array(31), meetingId, DID, 0),
      'mms 必须为 32 字节，收到 31。',
    ],
    [() => deriveSframeSender(secret, new Uint8Array(), DID, 0), 'meetingId 不得为空。'],
    [() => deriveSframeSender(secret, meetingId, '', 0), 'senderDid 不得为空串。'],
    [() => deriveSframeSenderKey(new Uint8Array(31), DID), 'kBase 必须为 32 字节，收到 31。'],
  ])('needs all it is made of (%#)', (derive, message) => {
    expect(derive).toThrow(message);
  });
});
