import { bodyOf, type Did, type DidHex } from '@/lib/did';

/**
 * Returns the identity that a store has reported as revoked, or null if the error means something
 * else.
 */
export function revokedSubject(error: unknown): DidHex | null {
  const { code, subjectDid } = Object(error) as { code?: unknown; subjectDid?: unknown };
  const isRevoked = typeof code === 'string' && /DID_REVOKED/i.test(code);
  return isRevoked && typeof subjectDid === 'string' && subjectDid ? bodyOf(subjectDid) : null;
}

export const isSelfRevoked = (error: unknown, ownDid: Did | null): boolean =>
  !!ownDid && revokedSubject(error) === bodyOf(ownDid);

export function isPeerRevoked(error: unknown, ownDid: Did): boolean {
  const subject = revokedSubject(error);
  return subject !== null && subject !== bodyOf(ownDid);
}
