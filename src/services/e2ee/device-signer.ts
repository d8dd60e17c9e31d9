import { hexToBytes } from '@noble/hashes/utils.js';
import { type Did, didHex } from '@/lib/did';
import { signPayload } from '@/services/crypto';
import { bytesToB64, concatU8, hexToB64 } from '@/services/store/bytes';
import { wireDid } from '@/services/store/wire-did';
import type { DeviceSession } from './device-record';

/** The 16 bytes of a DID, as signed strings hold them. */
export const did16 = (did: Did): Uint8Array => hexToBytes(didHex(did));

/** The grant as servers read it. */
export const wireGrant = ({ grant }: Pick<DeviceSession, 'grant'>) => ({
  signerPub: hexToB64(grant.signerPub),
  did: wireDid(grant.did),
  sigAcctIk: hexToB64(grant.sigAcctIK),
});

/** Signs for the device. Gives base64. */
export const sign = (
  { signerSk, signerPub }: Pick<DeviceSession, 'signerSk' | 'signerPub'>,
  bytes: Uint8Array,
): string =>
  bytesToB64(
    signPayload({ secretKey: hexToBytes(signerSk), publicKey: hexToBytes(signerPub) }, bytes),
  );

/** Says in a request which device it is about. */
export const wireAddress = ({ did, deviceId }: Pick<DeviceSession, 'did' | 'deviceId'>) => ({
  did: bytesToB64(did16(did)),
  deviceId: hexToB64(deviceId),
});

/** Ends a signed request. The time has to be among the signed bytes as well. */
export const wireProof = (session: DeviceSession, time: number, ...signed: Uint8Array[]) => ({
  timestamp: `${time}`,
  grant: wireGrant(session),
  sigSigner: sign(session, concatU8(...signed)),
});
