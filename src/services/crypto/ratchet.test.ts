import { describe, expect, test } from 'vitest';
import { CryptoError } from './errors';
import { randomBytes, x25519KeyPair } from './primitives';
import {
  cloneSession,
  initRatchet,
  type RatchetMessage,
  type RatchetSession,
  ratchetDecrypt,
  ratchetEncrypt,
} from './ratchet';

function setUp() {
  const sk = randomBytes(32);
  const selfDh = x25519KeyPair();
  return {
    alice: initRatchet({ role: 'initiator', sk, peerDhPub: selfDh.publicKey }),
    bob: initRatchet({ role: 'responder', sk, selfDh }),
  };
}

const send = (session: RatchetSession, text: string) =>
  ratchetEncrypt(session, new TextEncoder().encode(text));

const open = (session: RatchetSession, { header, ct }: RatchetMessage) =>
  new TextDecoder().decode(ratchetDecrypt(session, header, ct));

const DECRYPT_FAILED = expect.objectContaining({ code: 'DECRYPT_FAILED' });

test('the responder speaks only when spoken to', () => {
  const { alice, bob } = setUp();
  expect(() => send(bob, 'too early')).toThrow(
    new CryptoError('INVALID_INPUT', '发送链未建立：响应方需先收到对端首条消息。'),
  );
  open(bob, send(alice, 'hello'));
  const reply = send(bob, 'hello yourself');
  expect(reply.header).toMatchObject({ pn: 0, n: 0 });
  expect(open(alice, reply)).toBe('hello yourself');
});

test('late messages open once, also those of an earlier chain', () => {
  const { alice, bob } = setUp();
  const [first, second, third] = ['1', '2', '3'].map((text) => send(alice, text)) as [
    RatchetMessage,
    RatchetMessage,
    RatchetMessage,
  ];
  expect(open(bob, third)).toBe('3');
  expect(open(bob, first)).toBe('1');
  open(alice, send(bob, 'reply'));
  open(bob, send(alice, 'next chain'));
  expect(open(bob, second)).toBe('2');
  expect(bob.skipped.size).toBe(0);
  expect(() => open(bob, second)).toThrow(DECRYPT_FAILED);
});

describe('a header', () => {
  test('may skip 1000 messages and no more', () => {
    const { alice, bob } = setUp();
    open(bob, send(alice, 'first'));
    for (let n = 0; n < 1000; n++) send(alice, 'lost');
    const far = send(alice, 'far');
    const tooFar = send(alice, 'too far');

    const before = cloneSession(bob);
    expect(() => open(bob, tooFar)).toThrow('跳过的消息数超过上限 1000。');
    expect(bob).toEqual(before);
    expect(open(bob, far)).toBe('far');
    expect(bob.skipped.size).toBe(1000);
  });

  test('may skip again and again, but only the newest keys are kept', () => {
    const { alice, bob } = setUp();
    const first = send(alice, 'first');
    let last = first;
    for (let round = 0; round < 3; round++) {
      for (let n = 0; n < 900; n++) last = send(alice, 'late');
      open(bob, send(alice, 'far'));
    }
    expect(bob.skipped.size).toBe(2000);
    expect(open(bob, last)).toBe('late');
    expect(() => open(bob, first)).toThrow(DECRYPT_FAILED);
  });

  test.each(['pn', 'n'] as const)("doesn't open with another %s", (member) => {
    const { alice, bob } = setUp();
    const { header, ct } = send(alice, 'text');
    expect(() => open(bob, { header: { ...header, [member]: 1 }, ct })).toThrow(DECRYPT_FAILED);
  });

  test("under the responder's own signed prekey finds no chain", () => {
    const { alice } = setUp();
    const { ct } = send(alice, 'text');
    expect(() => open(alice, { header: { dhPub: `${alice.dhr}`, pn: 0, n: 0 }, ct })).toThrow(
      '接收链未建立。',
    );
  });
});

test('a copy shares nothing with its original', () => {
  const { alice, bob } = setUp();
  send(alice, 'lost');
  open(bob, send(alice, 'text'));
  const copy = cloneSession(bob);
  const kept = cloneSession(bob);
  expect(copy).toEqual(bob);

  open(copy, send(alice, 'more'));
  for (const bytes of [copy.dhs.secretKey, copy.dhs.publicKey, copy.rk, ...copy.skipped.values()]) {
    bytes.fill(0);
  }
  expect(bob).toEqual(kept);
});
