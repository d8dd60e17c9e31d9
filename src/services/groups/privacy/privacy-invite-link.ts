import { hexToBytes } from '@noble/hashes/utils.js';
import { GROUP_NAME_MAX } from '@/lib/groups/group-name';
import { receivedName } from '@/lib/received-name';
import { anonVerifyCanonical } from '@/services/crypto/social-crypto';
import type { PrivacyInvite } from '@/services/groups/requests/group-types';
import { privacyCanon } from '@/services/groups/requests/privacy-group-canon';
import { b64ToBytes } from '@/services/store/bytes';

// Everything that somebody needs to join a private group:
//
//   kelbo://pgroup/<group id>#<version>.<expiry>.<owner's signature>.<owner's key>.<name>
//
// The signature is in base64url without padding and covers the group id, version and expiry. The
// expiry is in milliseconds, 0 for none. The name is percent-encoded and may hold dots.
const PREFIX = 'kelbo://pgroup/';
const FORM = /^(?:kelbo|pralwen):\/\/pgroup\/([^#]*)#([^.]*)\.([^.]*)\.([^.]*)\.([^.]*)\.(.*)$/s;

export function encodePrivacyInvite(invite: PrivacyInvite): string {
  const { gid, ver, expiry, ownerSig, ownerAnon, name } = invite;
  const signature = ownerSig.replaceAll('+', '-').replaceAll('/', '_').replace(/=+$/, '');
  const fields = [ver, expiry, signature, ownerAnon.toLowerCase(), encodeURIComponent(name)];
  return `${PREFIX}${gid}#${fields.join('.')}`;
}

/** Null if the text is no invite link. Doesn't check the signature. */
export function parsePrivacyInvite(text: string | null | undefined): PrivacyInvite | null {
  const fields = FORM.exec((text ?? '').trim());
  if (!fields) return null;

  const [, groupId = '', version, expiryTime, signature = '', owner = '', name = ''] = fields;
  const gid = groupId.toLowerCase();
  const ver = Number(version);
  const expiry = Number(expiryTime);
  const ownerAnon = owner.toLowerCase();
  const isWhole = /^[0-9a-f]{32}$/.test(gid) && /^[0-9a-f]{64}$/.test(ownerAnon);
  if (!isWhole || !Number.isFinite(ver) || !Number.isFinite(expiry)) return null;

  return { gid, ver, expiry, ownerSig: paddedB64(signature), ownerAnon, name: decodeName(name) };
}

/**
 * Whether the invite was signed with the owner's key that the link contains. The store checks the
 * signature, but not the key in the link. Without this test, anybody could put their own key into a
 * link and pass for the owner.
 */
export function isSignedByOwner({ gid, ver, expiry, ownerSig, ownerAnon }: PrivacyInvite): boolean {
  try {
    const signed = privacyCanon.invite(gid, ver, expiry);
    return anonVerifyCanonical(hexToBytes(ownerAnon), signed, b64ToBytes(ownerSig));
  } catch {
    return false;
  }
}

function paddedB64(text: string): string {
  const standard = text.replaceAll('-', '+').replaceAll('_', '/');
  return standard.padEnd(Math.ceil(standard.length / 4) * 4, '=');
}

/**
 * Decodes the group's name in a link. If the link was cut off within the name, the rest still leads
 * to the group.
 */
function decodeName(text: string): string {
  try {
    return receivedName(decodeURIComponent(text), GROUP_NAME_MAX) ?? '';
  } catch {
    return '';
  }
}
