import { serverTimeNow } from '@/core/server-clock';
import type { GroupIdentity } from '@/services/crypto';
import { anonSignCanonical } from '@/services/crypto/social-crypto';
import { bytesToB64 } from '@/services/store/bytes';

type Form = (time: number) => Uint8Array;

/**
 * Signs a request as the group's owner, with the present time so that it can't be used again later.
 */
export const ownerProof = (owner: GroupIdentity, form: Form) => {
  const now = serverTimeNow();
  return { timestamp: `${now}`, sigOwnerAnon: signB64(owner, form(now)) };
};

/** Signs a request as a member, with the present time so that it can't be used again later. */
export const memberProof = (member: GroupIdentity, form: Form) => {
  const now = serverTimeNow();
  return { timestamp: `${now}`, anonSig: signB64(member, form(now)) };
};

export const signB64 = ({ sign }: GroupIdentity, signed: Uint8Array): string =>
  bytesToB64(anonSignCanonical(sign.secretKey, signed));
