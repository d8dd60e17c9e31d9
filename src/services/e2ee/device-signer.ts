import { hexToBytes } from '@noble/hashes/utils.js';
import { didHex } from '@/lib/did';
import { signPayload } from '@/services/crypto';
import { bytesToB64, concatU8, hexToB64 } from '@/services/store/bytes';
import { wireDid } from '@/services/store/wire-did';
import type { DeviceSession } from './device-record';

/** The 16 bytes of a DID, as they are used in signed data. */
export const did16 = (did: string): Uint8Array => hexToBytes(didHex(did));

/** The account key's permission for this device to sign, in the format that servers expect. */
export const wireGrant = ({ grant }: Pick<DeviceSession, 'grant'>) => ({
  signerPub: hexToB64(grant.signerPub),
  did: wireDid(grant.did),
  sigAcctIk: hexToB64(grant.sigAcctIK),
});

/** Signs with `signerSk`, the device's key for signing requests and messages. Returns base64. */
export const sign = (
  { signerSk, signerPub }: Pick<DeviceSession, 'signerSk' | 'signerPub'>,
  bytes: Uint8Array,
): string =>
  bytesToB64(
    signPayload({ secretKey: hexToBytes(signerSk), publicKey: hexToBytes(signerPub) }, bytes),
  );

/** The part of a request that names the device. */
export const wireAddress = ({ did, deviceId }: Pick<DeviceSession, 'did' | 'deviceId'>) => ({
  did: bytesToB64(did16(did)),
  deviceId: hexToB64(deviceId),
});

/** The last part of a signed request. `time` must also be part of the signed bytes. */
export const wireProof = (session: DeviceSession, time: number, ...signed: Uint8Array[]) => ({
  timestamp: `${time}`,
  grant: wireGrant(session),
  sigSigner: sign(session, concatU8(...signed)),
});
