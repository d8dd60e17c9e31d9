import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import type { Did } from '@/lib/did';
import { primitives } from '@/platform/primitives';
import { bytesToB64 } from '@/services/store/bytes';

export const UPLOAD_PATH = '/v1/logs';
export const SIGN_PREFIX = 'quenda:errlog:v1';

const ULID_DIGITS = '0123456789ABCDEFGHJKMNPQRSTVWXYZ';
const ULID_RANDOM_BYTES = 10;

/** The sender of a log: the signed-in identity, or only this installation. */
export interface UploadIdentity {
  did: Did | null;
  /** The id of the installation, even if an identity is signed in. */
  deviceId: string;
  signerPub: Uint8Array;
  /** The signature with which the account key has approved this device's signing key. */
  grantSig: Uint8Array | null;
  sign(bytes: Uint8Array): Uint8Array;
}

export function signedHeaders(
  { did, deviceId, signerPub, grantSig, sign }: UploadIdentity,
  timestamp: string,
  uploadId: string,
  digest: string,
): Record<string, string> {
  const signature = sign(
    signedBytes('POST', UPLOAD_PATH, did, deviceId, timestamp, uploadId, digest),
  );
  return {
    'Content-Type': 'application/gzip',
    'X-Device-Id': deviceId,
    'X-Signer-Pub': bytesToB64(signerPub),
    'X-Ts': timestamp,
    'X-Upload-Id': uploadId,
    'X-Body-Sha256': digest,
    'X-Sig': bytesToB64(signature),
    ...(did ? { 'X-DID': did } : {}),
    ...(did && grantSig ? { 'X-Grant-Sig': bytesToB64(grantSig) } : {}),
  };
}

export const signedBytes = (
  method: string,
  path: string,
  did: Did | null,
  deviceId: string,
  timestamp: string,
  uploadId: string,
  digest: string,
): Uint8Array =>
  utf8ToBytes(
    [SIGN_PREFIX, method, path, did ?? '', deviceId, timestamp, uploadId, digest].join('\n'),
  );

/** Returns an id of 26 characters: 48 bits of time, by which such ids sort, and 80 random bits. */
export function ulid(timeMs: number, random: Uint8Array): string {
  if (random.length < ULID_RANDOM_BYTES) throw new Error('ulid needs 10 random bytes');
  const noise = BigInt(`0x${bytesToHex(random.subarray(0, ULID_RANDOM_BYTES))}`);
  return ulidDigits(BigInt(timeMs), 10) + ulidDigits(noise, 16);
}

function ulidDigits(value: bigint, length: number): string {
  const digit = (_: unknown, index: number) =>
    ULID_DIGITS[Number((value >> BigInt(5 * (length - 1 - index))) & 31n)];
  return Array.from({ length }, digit).join('');
}

export const deviceIdFromPub = (pub: Uint8Array): string =>
  bytesToHex(primitives.sha256(pub).subarray(0, 16));
