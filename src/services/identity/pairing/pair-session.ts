import { hexToBytes } from '@noble/hashes/utils.js';
import { receivedText } from '@/lib/received-values';
import {
  createPairOffer,
  type DeviceKeys,
  generateDeviceKeys,
  generateSignerKey,
  type KeyPair,
  PAIR_OFFER_VERSION,
  type PairOffer,
  signPayload,
  verifyPairOffer,
  verifyPayloadSig,
} from '@/services/crypto';
import { toHex, utf8 } from '@/services/store/bytes';

const OFFER_LIFE_MS = 120_000;
/**
 * Offers that claim to be valid for longer than this are refused, or somebody could print one and
 * wait for people who scan it. A new device takes the time from its own clock until a server has
 * answered, and that clock may show the wrong day.
 */
const LONGEST_LIFE_MS = 2 * 86_400_000;

const LABEL_MOST = 60;

/** The offer that a new device shows as a QR code. */
export interface PairQrOffer extends PairOffer {
  /**
   * Asks the old device for the key that encrypts the identity's own data on servers. It is signed
   * by the new device, so nobody else can add this request to the QR code.
   */
  recoveryKeyRequest?: string;
  /** The name of the new device. Not signed, so it can't be trusted. */
  label?: string;
}

/** The private keys for the QR code that a new device shows. They never leave that device. */
export interface PendingPair {
  signerKey: KeyPair;
  dev: DeviceKeys;
  pairEph: KeyPair;
  channelId: string;
  deviceId: string;
}

/** Creates codes on a new device, and checks scanned ones on an old device. */
export function createPairSessionManager(deviceLabel: () => string) {
  let pendingPair: PendingPair | null = null;
  let scannedOffer: PairQrOffer | null = null;

  return {
    getPendingPair: () => pendingPair,
    setPendingPair(pair: PendingPair | null): void {
      pendingPair = pair;
    },

    getScannedOffer: () => scannedOffer,
    setScannedOffer(offer: PairQrOffer | null): void {
      scannedOffer = offer;
    },

    /**
     * Creates the code that this new device shows. `now` is server time. Without a valid
     * `deviceId`, the device gets a random one.
     */
    createPairSession(now: number, deviceId?: string): { offer: PairQrOffer; qr: string } {
      const signerKey = generateSignerKey();
      const dev = generateDeviceKeys();
      if (deviceId && /^[0-9a-f]{32}$/.test(deviceId)) dev.deviceId = deviceId;

      const { offer: signed, pairEph } = createPairOffer(signerKey, dev, now + OFFER_LIFE_MS);
      const recoveryKeyRequest = toHex(signPayload(signerKey, requestBytes(signed)));
      const offer = { ...signed, recoveryKeyRequest };
      pendingPair = {
        signerKey,
        dev,
        pairEph,
        channelId: offer.channelId,
        deviceId: dev.deviceId,
      };
      return { offer, qr: JSON.stringify({ ...offer, label: deviceLabel() }) };
    },

    /**
     * Returns null if the code isn't an offer with a valid signature, has expired, or claims to be
     * valid for longer than any real offer.
     */
    parseAndVerifyOffer(qr: string, now: number): PairQrOffer | null {
      const offer = parse(qr);
      const isOffer =
        offer?.v === PAIR_OFFER_VERSION &&
        isFilled(offer.channelId) &&
        isFilled(offer.signerPub) &&
        isFilled(offer.sigD2) &&
        typeof offer.expiry === 'number' &&
        offer.expiry >= now &&
        offer.expiry <= now + LONGEST_LIFE_MS;
      if (!isOffer || !verifyPairOffer(offer)) return null;
      const { label, ...signed } = offer;
      const name = receivedText(label, LABEL_MOST);
      return name ? { ...signed, label: name } : signed;
    },
  };
}

/**
 * Whether the new device asks for the key that encrypts the identity's own data on servers. Throws
 * if it hasn't signed this request.
 */
export function requestsRecoveryKey(offer: PairQrOffer): boolean {
  const request: unknown = offer.recoveryKeyRequest;
  if (request === undefined) return false;
  const isSigned =
    typeof request === 'string' &&
    /^[0-9a-f]{128}$/.test(request) &&
    verifyPayloadSig(offer.signerPub, requestBytes(offer), hexToBytes(request));
  if (!isSigned) throw new Error('配对恢复请求验证失败');
  return true;
}

/** A short form of a long key, so that people can compare two keys. */
export const fingerprint = (text: string): string =>
  text.length <= 14 ? text : `${text.slice(0, 7)}…${text.slice(-7)}`;

const requestBytes = ({ sigD2 }: PairOffer): Uint8Array =>
  utf8(`kelbo:pair-recovery-request:v1:${sigD2}`);

function parse(text: string): PairQrOffer | null {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}

const isFilled = (value: unknown): boolean => typeof value === 'string' && value !== '';
