import { hexToBytes } from '@noble/hashes/utils.js';
import { type Did, didHex } from '@/lib/did';
import { receivedDid, receivedId } from '@/lib/received-values';
import { groupAddr, sessionAddr } from '@/services/relay/addresses';
import { bytesToHex } from '@/services/store/bytes';

// This file calculates the id under which all devices of an identity know a conversation. It has 64
// hexadecimal digits.

interface SessionParts {
  kind: string;
  groupId?: string | null;
  peerDid?: Did | null;
}

export const directSessionId = (own: Did, peer: Did): string =>
  bytesToHex(sessionAddr(hexToBytes(didHex(own)), hexToBytes(didHex(peer))));

export const groupSessionId = (groupId: string): string =>
  bytesToHex(groupAddr(hexToBytes(groupId)));

/**
 * Returns a conversation's id, or undefined if the group, or one of the two identities of a direct
 * chat, is missing or invalid.
 */
export function sessionIdOf(
  { kind, groupId, peerDid }: SessionParts,
  own: Did | null | undefined,
): string | undefined {
  if (kind === 'group' || kind === 'privacy') {
    const group = receivedId(groupId);
    return group && groupSessionId(group);
  }
  const [me, peer] = [own, peerDid].map((did) => receivedDid(did));
  return me && peer ? directSessionId(me, peer) : undefined;
}
