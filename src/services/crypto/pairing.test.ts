import { bytesToHex } from '@noble/hashes/utils.js';
import { describe, expect, test } from 'vitest';
import { generateAccountIk, generateSignerKey, signGrant } from './account-keys';
import { generateDeviceKeys, signDeviceCert } from './device-keys';
import {
  createPairOffer,
  openPairGrant,
  type PairGrant,
  type PairOffer,
  parsePairGrant,
  sealPairGrant,
  verifyPairOffer,
} from './pairing';

const DID = 'did:zq:00112233445566778899aabbccddeeff';
const encode = (record: unknown) => new TextEncoder().encode(JSON.stringify(record));

function setUp() {
  const signer = generateSignerKey();
  const keys = generateDeviceKeys(0);
  const account = generateAccountIk();
  const pairGrant: PairGrant = {
    did: DID,
    accountIkPub: bytesToHex(account.publicKey),
    deviceCert: signDeviceCert(account, keys, DID),
    grant: signGrant(account, bytesToHex(signer.publicKey), DID),
  };
  return { ...createPairOffer(signer, keys, 1_700_000_000_000), pairGrant };
}

describe('an offer', () => {
  const { offer } = setUp();
  const other = setUp().offer;

  test.each<Partial<PairOffer>>([
    { expiry: offer.expiry + 1 },
    { channelId: other.channelId },
    { deviceId: other.deviceId },
    { deviceIkPub: other.deviceIkPub },
    { pairEphPub: other.pairEphPub },
    { signerPub: offer.signerPub.toUpperCase() },
    { sigD2: 'no hex' },
  ])('holds, but not with %o', (change) => {
    expect(verifyPairOffer(offer)).toBe(true);
    expect(verifyPairOffer({ ...offer, ...change })).toBe(false);
  });
});

describe('a grant', () => {
  test('opens for the offer that it answers alone', () => {
    const { offer, pairEph, pairGrant } = setUp();
    const sealed = sealPairGrant({ ...pairGrant, appData: '{"method":"google"}' }, offer);
    expect(openPairGrant(sealed, pairEph, offer)).toEqual({
      ...pairGrant,
      appData: '{"method":"google"}',
    });

    const other = setUp();
    for (const [key, answered] of [
      [other.pairEph, offer],
      [pairEph, other.offer],
      [pairEph, { ...offer, deviceId: other.offer.deviceId }],
    ] as const) {
      expect(() => openPairGrant(sealed, key, answered)).toThrow(
        expect.objectContaining({ code: 'DECRYPT_FAILED' }),
      );
    }
    expect(() => openPairGrant({ ...sealed, ciphertext: '00'.repeat(24) }, pairEph, offer)).toThrow(
      '配对密文长度非法。',
    );
  });

  test('carries its known fields and no others', () => {
    const { offer, pairEph, pairGrant } = setUp();
    const strange = { ...pairGrant, more: 1, deviceCert: { ...pairGrant.deviceCert, more: 1 } };
    expect(parsePairGrant(encode(strange))).toEqual(pairGrant);
    expect(openPairGrant(sealPairGrant(strange, offer), pairEph, offer)).toEqual(pairGrant);
  });

  test('limits its data by bytes', () => {
    const { offer, pairGrant } = setUp();
    const full = { ...pairGrant, appData: `${'é'.repeat(8191)}ab` };
    expect(parsePairGrant(encode(full))).toEqual(full);

    const over = { ...full, appData: `${full.appData}c` };
    for (const refuse of [() => parsePairGrant(encode(over)), () => sealPairGrant(over, offer)]) {
      expect(refuse).toThrow('PairGrant 的 appData 超过 16384 字节上限。');
    }
  });

  const { pairGrant } = setUp();
  test.each([
    [null, 'PairGrant 缺少 did / accountIkPub。'],
    [{ ...pairGrant, accountIkPub: 1 }, 'PairGrant 缺少 did / accountIkPub。'],
    [
      { ...pairGrant, deviceCert: { ...pairGrant.deviceCert, sigAcctIK: undefined } },
      'PairGrant 的 deviceCert / grant 结构非法。',
    ],
    [{ ...pairGrant, grant: null }, 'PairGrant 的 deviceCert / grant 结构非法。'],
    [{ ...pairGrant, appData: 1 }, 'PairGrant 的 appData 必须为字符串。'],
  ])('is refused when malformed (%#)', (record, message) => {
    expect(() => parsePairGrant(encode(record))).toThrow(
      expect.objectContaining({ code: 'INVALID_INPUT', message }),
    );
  });

  test('is refused when it is no JSON', () => {
    expect(() => parsePairGrant(encode(pairGrant).slice(1))).toThrow(/^PairGrant 反序列化失败：./);
  });
});
