import type { Did } from '@/lib/did';
import type { Grant } from '@/services/crypto';

export interface PrekeyPair {
  sk: string;
  pub: string;
}

/** This device's keys for one identity. Keys, signatures and ids are lower-case hexadecimal. */
export interface DeviceSession {
  did: Did;
  deviceId: string;
  /** The key that signs requests and messages. The account key has authorized it in `grant`. */
  signerPub: string;
  signerSk: string;
  grant: Grant;
  /** The identity key (Ed25519). The prekeys are X25519 keys. */
  ikPub: string;
  ikSk: string;
  spkPub: string;
  spkSk: string;
  spkSig: string;
  /**
   * Signed prekeys other than the current one that peers may use: former ones, and a new one until
   * the server has confirmed that it has received it. At most two.
   */
  spareSpks?: PrekeyPair[];
  /** Used keys are never removed, so that late first messages can still be decrypted. */
  opks: PrekeyPair[];
  /**
   * When this phone signed in and became a device of the identity, in server time. Missing if an
   * older version of the app did that.
   */
  signedInAt?: number;
  /**
   * If this phone was another device of the identity before, it may still store that device's
   * sessions and message counters under these names.
   */
  formerOwners?: string[];
}

/** Whether the record is complete and belongs to the DID. Signatures aren't checked. */
export function sessionAuthorizes(
  session: DeviceSession | null | undefined,
  did: Did,
): session is DeviceSession {
  if (!session) return false;
  const { grant, opks } = session;
  return (
    session.did === did &&
    grant?.did === did &&
    grant.signerPub === session.signerPub &&
    [
      session.deviceId,
      session.signerPub,
      session.signerSk,
      grant.sigAcctIK,
      session.ikPub,
      session.ikSk,
      session.spkPub,
      session.spkSk,
      session.spkSig,
    ].every(isText) &&
    Array.isArray(opks) &&
    opks.every((pair) => isText(pair?.sk) && isText(pair?.pub))
  );
}

const isText = (value: unknown): boolean => typeof value === 'string' && value !== '';
