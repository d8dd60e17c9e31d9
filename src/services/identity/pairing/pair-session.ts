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
/** The two devices may know the server's time a little differently. */
const LONGEST_LIFE_MS = 2 * OFFER_LIFE_MS;

const LABEL_MOST = 60;

/** What a new device shows as a code. */
export interface PairQrOffer extends PairOffer {
  /** By the new device's signer: it wants the account data key as well. Other devices may not. */
  recoveryKeyRequest?: string;
  /** Nobody has signed it. */
  label?: string;
}

/** The secrets behind an offer. They never leave the device that made it. */
export interface PendingPair {
  signerKey: KeyPair;
  dev: DeviceKeys;
  pairEph: KeyPair;
  channelId: string;
  deviceId: string;
}

/** Both sides of showing and scanning a code; a phone is on one of them at a time. */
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

    /** `now` is server time. A `deviceId` that isn't one is ignored. */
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

    /** Null for a code that is no offer, or no longer one, or one for longer than any is made. */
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

/** Fails for a request that the new device hasn't signed. */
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

/** Long keys for people to compare. */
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
