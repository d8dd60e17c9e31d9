import { bytesToHex } from '@noble/hashes/utils.js';
import { describe, expect, test } from 'vitest';
import {
  generateAccountIk,
  generateSignerKey,
  signGrant,
  signPayload,
  verifyGrant,
  verifyPayloadSig,
  verifyProxySignature,
  wipeAccountIk,
} from './account-keys';
import {
  buildPreKeyBundle,
  generateDeviceKeys,
  type PreKeyBundle,
  signDeviceCert,
  verifyPreKeyBundle,
  verifySpkSig,
} from './device-keys';
import { x3dhInitiate, x3dhRespond } from './x3dh';

const DID = 'did:zq:00112233445566778899aabbccddeeff';
const account = generateAccountIk();
const accountPub = bytesToHex(account.publicKey);
const otherPub = bytesToHex(generateAccountIk().publicKey);

function setUp(opkCount?: number) {
  const keys = generateDeviceKeys(opkCount);
  return { keys, bundle: buildPreKeyBundle(keys, signDeviceCert(account, keys, DID)) };
}

describe('a grant', () => {
  const signer = generateSignerKey();
  const grant = signGrant(account, bytesToHex(signer.publicKey), DID);

  test('holds as it was signed, for the key that signed it', () => {
    expect(verifyGrant(grant, accountPub)).toBe(true);
    expect(verifyGrant(grant, otherPub)).toBe(false);
    expect(verifyGrant({ ...grant, did: DID.toUpperCase() }, accountPub)).toBe(false);
    expect(verifyGrant({ ...grant, sigAcctIK: 'zz' }, accountPub)).toBe(false);
  });

  test("carries the signer's signatures", () => {
    const payload = Uint8Array.of(1, 2, 3);
    const sigSigner = signPayload(signer, payload);
    expect(verifyProxySignature({ grant, payload, sigSigner }, accountPub)).toBe(true);
    expect(verifyProxySignature({ grant, payload, sigSigner }, otherPub)).toBe(false);
    expect(verifyPayloadSig(grant.signerPub.slice(1), payload, sigSigner)).toBe(false);
    expect(verifyPayloadSig(grant.signerPub, payload, sigSigner.subarray(1))).toBe(false);
  });
});

describe('a prekey bundle', () => {
  test('holds for its account and DID', () => {
    const { bundle } = setUp();
    expect(bundle.opkPubs).toHaveLength(4);
    expect(verifyPreKeyBundle(bundle, accountPub)).toBe(true);
    expect(verifyPreKeyBundle(bundle, accountPub, DID)).toBe(true);
    expect(verifyPreKeyBundle(bundle, otherPub, DID)).toBe(false);
    expect(verifyPreKeyBundle(bundle, accountPub, `${DID}0`)).toBe(false);
  });

  test.each<keyof PreKeyBundle>(['deviceId', 'ikPub', 'spkPub', 'spkSig'])(
    "doesn't hold with another device's %s",
    (member) => {
      const altered = { ...setUp().bundle, [member]: setUp().bundle[member] };
      expect(verifyPreKeyBundle(altered, accountPub)).toBe(false);
    },
  );

  test('is checked by its exact text', () => {
    const { bundle } = setUp();
    const altered = { ...bundle, ikPub: bundle.ikPub.toUpperCase() };
    expect(verifySpkSig(altered.ikPub, altered.spkPub, altered.spkSig)).toBe(true);
    expect(verifyPreKeyBundle(altered, accountPub)).toBe(false);
  });
});

describe('x3dh', () => {
  const own = generateDeviceKeys(0);

  test.each([{ opkCount: 0 }, { opkCount: 2 }])(
    'both sides derive one secret: $opkCount one-time prekeys',
    ({ opkCount }) => {
      const { keys, bundle } = setUp(opkCount);
      const { sk, initMessage } = x3dhInitiate(own, bundle);
      expect(initMessage.opkPub).toBe(bundle.opkPubs[0] ?? null);
      expect(sk).toHaveLength(32);
      expect(x3dhRespond(keys, initMessage).sk).toEqual(sk);
      expect(x3dhRespond({ ...keys, spk: setUp().keys.spk }, initMessage).sk).not.toEqual(sk);
    },
  );

  test("doesn't begin with a prekey that the device hasn't signed", () => {
    const { bundle } = setUp();
    expect(() => x3dhInitiate(own, { ...bundle, ikPub: setUp().bundle.ikPub })).toThrow(
      '预密钥束 SPK 签名校验失败。',
    );
  });

  test('needs the one-time prekey that the message names', () => {
    const { keys, bundle } = setUp();
    const { initMessage } = x3dhInitiate(own, bundle);
    expect(() => x3dhRespond({ ...keys, opks: [] }, initMessage)).toThrow(
      '初始消息指定的 OPK 在本设备不存在。',
    );
  });
});

test('a wiped account key keeps its public half only', () => {
  const keyPair = generateAccountIk();
  const publicKey = keyPair.publicKey.slice();
  wipeAccountIk(keyPair);
  expect(keyPair).toEqual({ secretKey: new Uint8Array(32), publicKey });
});
