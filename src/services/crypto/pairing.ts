import { bytesToHex, hexToBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { type Grant, signPayload, verifyPayloadSig } from './account-keys';
import { failingAs } from './checks';
import { PAIR_OFFER_VERSION } from './constants';
import type { DeviceCert, DeviceKeys } from './device-keys';
import { CryptoError } from './errors';
import { parseGrant, parseJson, pickTexts } from './json-records';
import { openWithNonce, sealWithNonce } from './nonce-seal';
import {
  deriveKey,
  holds,
  type KeyPair,
  randomBytes,
  x25519KeyPair,
  x25519SharedSecret,
} from './primitives';

const CHANNEL_ID_LENGTH = 32;
const MAX_APP_DATA_BYTES = 16_384;

/** The QR code of a new device. All fields except version and expiry are hexadecimal. */
export interface PairOffer {
  v: string;
  channelId: string;
  deviceId: string;
  signerPub: string;
  deviceIkPub: string;
  pairEphPub: string;
  /** When the QR code expires, in milliseconds of server time. */
  expiry: number;
  /** The new device's signature for all other fields except the version. */
  sigD2: string;
}

/** The data that makes the new device part of the identity. */
export interface PairGrant {
  did: string;
  accountIkPub: string;
  deviceCert: DeviceCert;
  grant: Grant;
  appData?: string;
}

export interface SealedPairGrant {
  channelId: string;
  d1EphPub: string;
  ciphertext: string;
}

export function createPairOffer(
  signer: KeyPair,
  { deviceId, ik }: Pick<DeviceKeys, 'deviceId' | 'ik'>,
  expiry: number,
): { offer: PairOffer; pairEph: KeyPair } {
  const pairEph = x25519KeyPair();
  const offer = {
    v: PAIR_OFFER_VERSION,
    channelId: bytesToHex(randomBytes(CHANNEL_ID_LENGTH)),
    deviceId,
    signerPub: bytesToHex(signer.publicKey),
    deviceIkPub: bytesToHex(ik.publicKey),
    pairEphPub: bytesToHex(pairEph.publicKey),
    expiry,
  };
  return {
    offer: { ...offer, sigD2: bytesToHex(signPayload(signer, offerBytes(offer))) },
    pairEph,
  };
}

export const verifyPairOffer = (offer: PairOffer): boolean =>
  holds(() => verifyPayloadSig(offer.signerPub, offerBytes(offer), hexToBytes(offer.sigD2)));

const offerBytes = (offer: Omit<PairOffer, 'v' | 'sigD2'>): Uint8Array =>
  utf8ToBytes(
    `quenda:pair-offer:v1:${offer.channelId}:${offer.deviceId}:${offer.signerPub}:` +
      `${offer.deviceIkPub}:${offer.pairEphPub}:${offer.expiry}`,
  );

export function sealPairGrant(pairGrant: PairGrant, offer: PairOffer): SealedPairGrant {
  const ephemeral = x25519KeyPair();
  const key = pairingKey(ephemeral.secretKey, offer.pairEphPub, offer);
  const plaintext = utf8ToBytes(JSON.stringify(checkPairGrant(pairGrant)));
  return {
    channelId: offer.channelId,
    d1EphPub: bytesToHex(ephemeral.publicKey),
    ciphertext: bytesToHex(sealWithNonce(key, plaintext, pairingContext(offer))),
  };
}

/**
 * Decrypts what an old device has sent to this new one. `offer` must be this device's own offer,
 * because a grant for another one can't be decrypted.
 */
export function openPairGrant(
  sealed: SealedPairGrant,
  pairEph: KeyPair,
  offer: PairOffer,
): PairGrant {
  const plaintext = openWithNonce(
    pairingKey(pairEph.secretKey, sealed.d1EphPub, offer),
    hexToBytes(sealed.ciphertext),
    { associatedData: pairingContext(offer), tooShort: '配对密文长度非法。' },
  );
  return parsePairGrant(plaintext);
}

const pairingKey = (ownSecret: Uint8Array, peerPub: string, { channelId }: PairOffer): Uint8Array =>
  deriveKey(x25519SharedSecret(ownSecret, hexToBytes(peerPub)), {
    salt: hexToBytes(channelId),
    info: 'quenda:pair:v1',
  });

const pairingContext = ({ channelId, deviceId }: PairOffer): Uint8Array =>
  utf8ToBytes(`quenda:pair-aad:v1:${channelId}:${deviceId}`);

export const parsePairGrant = (bytes: Uint8Array): PairGrant =>
  checkPairGrant(failingAs('INVALID_INPUT', 'PairGrant 反序列化失败：', () => parseJson(bytes)));

/** Checks the data with which a new device joins the identity. Unknown fields are removed. */
function checkPairGrant(value: unknown): PairGrant {
  const identity = pickTexts(value, ['did', 'accountIkPub']);
  if (!identity) {
    throw new CryptoError('INVALID_INPUT', 'PairGrant 缺少 did / accountIkPub。');
  }
  const { appData, ...signed } = value as Partial<Record<keyof PairGrant, unknown>>;
  const deviceCert = parseDeviceCert(signed.deviceCert);
  const grant = parseGrant(signed.grant);
  if (!deviceCert || !grant) {
    throw new CryptoError('INVALID_INPUT', 'PairGrant 的 deviceCert / grant 结构非法。');
  }
  assertAppData(appData);
  return { ...identity, deviceCert, grant, ...(appData !== undefined && { appData }) };
}

export const parseDeviceCert = (value: unknown): DeviceCert | undefined =>
  pickTexts(value, ['deviceId', 'ikPub', 'did', 'sigAcctIK']);

export function assertAppData(value: unknown): asserts value is string | undefined {
  if (value === undefined) return;
  if (typeof value !== 'string') {
    throw new CryptoError('INVALID_INPUT', 'PairGrant 的 appData 必须为字符串。');
  }
  if (utf8ToBytes(value).length > MAX_APP_DATA_BYTES) {
    throw new CryptoError('INVALID_INPUT', 'PairGrant 的 appData 超过 16384 字节上限。');
  }
}
