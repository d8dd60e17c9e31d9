import type { GroupIdentity } from '@/services/crypto';
import { anonVerifyCanonical } from '@/services/crypto/social-crypto';
import { b64ToBytes, bytesToB64, hexToB64 } from '@/services/store/bytes';
import { postSignedRead, postStore } from '@/services/store/signed-request';
import type { InviteExpiryState, InviteToken } from './group-types';
import { groupBase } from './group-wire';
import {
  inviteExpiryCanon,
  inviteExpiryMillis,
  inviteExpiryRevision,
  MAX_INVITE_VERSION,
  parseInviteExpiryState,
} from './invite-expiry';
import { privacyCanon } from './privacy-group-canon';
import { ownerProof, signB64 } from './privacy-group-proof';

/**
 * A signed permission to join. Anybody who has it can join until the invite expires or gets a new
 * version.
 */
export const makeInviteToken = (
  owner: GroupIdentity,
  groupId: string,
  ver: number,
  expiry = 0,
): InviteToken => ({
  ver,
  expiry,
  ownerSig: signB64(owner, privacyCanon.invite(groupId, ver, expiry)),
});

/**
 * Begins a new version of the invite, which makes all present links useless. The request isn't
 * repeated after a failure, because the first one may have changed the version already.
 */
export async function rotatePrivacyInvite(
  groupId: string,
  expectedVer: number,
  owner: GroupIdentity,
): Promise<{ newVer: number }> {
  const operation = 'privacyGroup.inviteRotate';
  if (!Number.isInteger(expectedVer) || expectedVer < 0 || expectedVer >= MAX_INVITE_VERSION) {
    throw new Error(`${operation}: invalid expected version`);
  }
  const form = (time: number) => privacyCanon.inviteRotate(groupId, expectedVer, 0, time);
  const { newVer } = await postStore<{ newVer: number }>(
    operation,
    await groupBase(groupId),
    '/v1/privacy-groups/invite/rotate',
    {
      groupId: hexToB64(groupId),
      expectedVer,
      originalExpiry: '0',
      ...ownerProof(owner, form),
    },
    false,
  );
  if (newVer !== expectedVer + 1) throw new Error(`${operation}: invalid issued version`);
  return { newVer };
}

/**
 * Asks the group's server when the invite expires. `originalExpiry` is the expiry that the link
 * names, before any change by the owner. It is missing if the server doesn't send the owner's
 * signature of it.
 */
export async function getPrivacyInviteExpiry(
  groupId: string,
  owner: GroupIdentity,
): Promise<InviteExpiryState> {
  const operation = 'privacyGroup.inviteExpiryGet';
  const { state, issuance } = await postSignedRead<{ state: unknown; issuance: unknown }>(
    operation,
    await groupBase(groupId),
    '/v1/privacy-groups/invite/expiry/get',
    () => ({
      groupId: hexToB64(groupId),
      ...ownerProof(owner, (time) => inviteExpiryCanon.privacyGet(groupId, time)),
    }),
  );
  const current = parseInviteExpiryState(state, operation);
  if (issuance === undefined || issuance === null) return current;
  const originalExpiry = checkIssuance(issuance, { groupId, ver: current.ver, owner, operation });
  return { ...current, originalExpiry };
}

/**
 * Changes the time at which the invite expires. The request names the version and revision that the
 * owner saw, so that it can't overwrite a newer change. It isn't repeated after a failure.
 */
export async function updatePrivacyInviteExpiry(
  groupId: string,
  expectedVer: number,
  expectedRevision: string,
  expiry: number,
  owner: GroupIdentity,
): Promise<InviteExpiryState> {
  const operation = 'privacyGroup.inviteExpiryUpdate';
  const revision = inviteExpiryRevision(expectedRevision);
  const form = (time: number) =>
    inviteExpiryCanon.privacyUpdate(groupId, expectedVer, revision, expiry, time);
  const { state } = await postStore<{ state: unknown }>(
    operation,
    await groupBase(groupId),
    '/v1/privacy-groups/invite/expiry/update',
    {
      groupId: hexToB64(groupId),
      expectedVer,
      expectedRevision: revision,
      expiry: `${expiry}`,
      ...ownerProof(owner, form),
    },
    false,
  );
  return parseInviteExpiryState(state, operation);
}

interface IssuanceOf {
  groupId: string;
  ver: number;
  owner: GroupIdentity;
  operation: string;
}

/** Returns the expiry that the invite link names, after checking that the owner has signed it. */
function checkIssuance(issuance: unknown, { groupId, ver, owner, operation }: IssuanceOf): number {
  const { fromCreation, sigOwnerAnon, originalExpiry, timestamp } = Object(issuance);
  const isWhole =
    typeof issuance === 'object' &&
    ver > 0 &&
    (fromCreation === undefined || typeof fromCreation === 'boolean') &&
    typeof sigOwnerAnon === 'string' &&
    /^[A-Za-z0-9+/]{86}==$/.test(sigOwnerAnon);
  if (!isWhole) throw new Error(`${operation}: invalid issuance proof`);

  const expiry = inviteExpiryMillis(originalExpiry ?? '0', 'originalExpiry');
  const issuedAt = inviteExpiryMillis(timestamp, 'issuance timestamp');
  const { publicKey } = owner.sign;
  const signed = fromCreation
    ? privacyCanon.create(groupId, publicKey, ver, expiry, issuedAt)
    : privacyCanon.inviteRotate(groupId, ver - 1, expiry, issuedAt);
  const signature = b64ToBytes(sigOwnerAnon);
  const isGenuine =
    bytesToB64(signature) === sigOwnerAnon && anonVerifyCanonical(publicKey, signed, signature);
  if (!isGenuine) throw new Error(`${operation}: invalid issuance signature`);
  return expiry;
}
