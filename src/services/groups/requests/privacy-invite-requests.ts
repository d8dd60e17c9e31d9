import type { GroupIdentity } from '@/services/crypto';
import { anonSignCanonical } from '@/services/crypto/social-crypto';
import { bytesToB64 } from '@/services/store/bytes';
import type { InviteToken } from './group-types';
import { privacyCanon } from './privacy-group-canon';

/** Lets whoever holds it join, until the invite has a new version. */
export function makeInviteToken(
  owner: GroupIdentity,
  groupId: string,
  ver: number,
  expiry = 0,
): InviteToken {
  const signed = privacyCanon.invite(groupId, ver, expiry);
  return { ver, expiry, ownerSig: bytesToB64(anonSignCanonical(owner.sign.secretKey, signed)) };
}
