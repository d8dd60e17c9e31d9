import { bytesToHex, hexToBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { signPayload, verifyPayloadSig } from './account-keys';
import { DEFAULT_OPK_COUNT } from './constants';
import { ed25519KeyPair, holds, type KeyPair, randomBytes, x25519KeyPair } from './primitives';

const DEVICE_ID_LENGTH = 16;

export interface DeviceKeys {
  deviceId: string;
  /** The identity key (Ed25519). The prekeys are X25519 keys. */
  ik: KeyPair;
  spk: KeyPair;
  /** A signature over the 32 bytes of the public signed prekey, made with the identity key. */
  spkSig: Uint8Array;
  opks: KeyPair[];
}

/** Signed by the account key: confirms that an identity key belongs to a device of the DID. */
export interface DeviceCert {
  deviceId: string;
  ikPub: string;
  did: string;
  sigAcctIK: string;
}

/** What a peer needs to start a session with a device. Keys and signatures are hexadecimal. */
export interface PreKeyBundle {
  deviceId: string;
  ikPub: string;
  spkPub: string;
  spkSig: string;
  opkPubs: string[];
  cert: DeviceCert;
}

export function generateDeviceKeys(opkCount = DEFAULT_OPK_COUNT): DeviceKeys {
  const ik = ed25519KeyPair();
  const spk = x25519KeyPair();
  return {
    deviceId: bytesToHex(randomBytes(DEVICE_ID_LENGTH)),
    ik,
    spk,
    spkSig: signPayload(ik, spk.publicKey),
    opks: Array.from({ length: opkCount }, x25519KeyPair),
  };
}

export function signDeviceCert(
  accountIk: KeyPair,
  { deviceId, ik }: { deviceId: string; ik: Pick<KeyPair, 'publicKey'> },
  did: string,
): DeviceCert {
  const ikPub = bytesToHex(ik.publicKey);
  const signature = signPayload(accountIk, certBytes({ deviceId, ikPub, did }));
  return { deviceId, ikPub, did, sigAcctIK: bytesToHex(signature) };
}

export const verifyDeviceCert = (cert: DeviceCert, accountIkPub: string): boolean =>
  holds(() => verifyPayloadSig(accountIkPub, certBytes(cert), hexToBytes(cert.sigAcctIK)));

const certBytes = ({ deviceId, ikPub, did }: Omit<DeviceCert, 'sigAcctIK'>): Uint8Array =>
  utf8ToBytes(`devicecert:v1:${ikPub}:${deviceId}:${did}`);

export const verifySpkSig = (ikPub: string, spkPub: string, spkSig: string): boolean =>
  holds(() => verifyPayloadSig(ikPub, hexToBytes(spkPub), hexToBytes(spkSig)));

export const buildPreKeyBundle = (keys: DeviceKeys, cert: DeviceCert): PreKeyBundle => ({
  deviceId: keys.deviceId,
  ikPub: bytesToHex(keys.ik.publicKey),
  spkPub: bytesToHex(keys.spk.publicKey),
  spkSig: bytesToHex(keys.spkSig),
  opkPubs: keys.opks.map((opk) => bytesToHex(opk.publicKey)),
  cert,
});

export const verifyPreKeyBundle = (
  { cert, ...bundle }: PreKeyBundle,
  accountIkPub: string,
  expectedDid?: string,
): boolean =>
  verifyDeviceCert(cert, accountIkPub) &&
  cert.ikPub === bundle.ikPub &&
  cert.deviceId === bundle.deviceId &&
  (expectedDid === undefined || cert.did === expectedDid) &&
  verifySpkSig(bundle.ikPub, bundle.spkPub, bundle.spkSig);
