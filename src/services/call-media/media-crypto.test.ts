import { expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { deriveSframeSender } from '@/services/crypto/meeting-keys';
import { createMediaCrypto, meetingIdBytes } from './media-crypto';

const DID = canonicalDid('ab'.repeat(16));
const OTHER = `did:zq:${'cd'.repeat(16)}`;
const MEETING = meetingIdBytes('ABEiM0RVZneImaq7zN3u_w');
const mms = (byte: number) => new Uint8Array(32).fill(byte);

function setUp() {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  return { crypto: createMediaCrypto(), keyProvider: { setKey: vi.fn(async () => {}) } };
}

test('each person has one key, however the server writes their DID', async () => {
  const { crypto, keyProvider } = setUp();
  const expected = deriveSframeSender(mms(1), MEETING, DID, 257);
  expect(expected.keyIndex).toBe(1);
  expect([...crypto.senderKeys(mms(1), MEETING, [DID, DID], 257)]).toEqual([[DID, expected]]);

  await crypto.rekey(keyProvider, mms(1), MEETING, [DID], 257);
  await crypto.inject(keyProvider, DID, expected, `did:zq:${'AB'.repeat(16)}#0F`);
  expect(keyProvider.setKey.mock.calls).toEqual([
    [DID, expected.key, 1],
    [`${DID}#0F`, expected.key, 1],
  ]);
  await expect(crypto.inject(keyProvider, DID, expected, `${OTHER}#0f`)).rejects.toThrow(
    'participant identity does not belong to the key owner',
  );
  expect(keyProvider.setKey).toHaveBeenCalledTimes(2);
});

test('the newest sixteen secrets are kept, and wiped in the end', async () => {
  const { crypto, keyProvider } = setUp();
  keyProvider.setKey.mockRejectedValue(new Error('the room is gone'));
  const secrets = Array.from({ length: 17 }, (_, generation) => mms(generation + 1));
  for (const [generation, secret] of secrets.slice(0, 16).entries()) {
    crypto.remember(generation, secret);
  }
  await expect(crypto.rekey(keyProvider, mms(17), MEETING, [DID], 16)).rejects.toThrow();
  expect(crypto.activeGenerations()).toEqual(Array.from({ length: 16 }, (_, index) => index + 1));

  crypto.retireGeneration(3);
  expect(crypto.mmsOf(3)).toEqual(mms(0));
  expect(crypto.mmsOf(4)).toEqual(mms(5));
  crypto.clear();
  expect(secrets[4]).toEqual(mms(0));
  expect(crypto.activeGenerations()).toEqual([]);
});
