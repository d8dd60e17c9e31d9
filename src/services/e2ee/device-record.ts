import type { Did } from '@/lib/did';
import type { Grant } from '@/services/crypto';

export interface PrekeyPair {
  sk: string;
  pub: string;
}

/** What this device is for one identity. Keys, signatures and ids are lower-case hex. */
export interface DeviceSession {
  did: Did;
  deviceId: string;
  /** Signs requests and messages, by the leave of the account key. */
  signerPub: string;
  signerSk: string;
  grant: Grant;
  /** The identity key, Ed25519. The prekeys are X25519. */
  ikPub: string;
  ikSk: string;
  spkPub: string;
  spkSk: string;
  spkSig: string;
  /**
   * Peers may still begin with the signed prekey before the current one, or already with the next.
   * At most two, the newest first.
   */
  spareSpks?: PrekeyPair[];
  /** Only ever grows, so that late first messages open. */
  opks: PrekeyPair[];
  /** Under these names, devices that this phone was before may still keep entries. */
  formerOwners?: string[];
}

/** Whether the record is whole and speaks for the DID. Doesn't check signatures. */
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
