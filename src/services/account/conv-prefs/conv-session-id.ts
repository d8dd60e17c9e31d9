import { hexToBytes } from '@noble/hashes/utils.js';
import { type Did, didHex } from '@/lib/did';
import { receivedId } from '@/lib/received-values';
import { groupAddr, sessionAddr } from '@/services/relay/addresses';
import { bytesToHex } from '@/services/store/bytes';

// The ids by which the devices of an identity know the same conversation: 64 hex digits.

interface SessionParts {
  kind: string;
  groupId?: string | null;
  peerDid?: Did | null;
}

export const directSessionId = (own: Did, peer: Did): string =>
  bytesToHex(sessionAddr(hexToBytes(didHex(own)), hexToBytes(didHex(peer))));

export const groupSessionId = (groupId: string): string =>
  bytesToHex(groupAddr(hexToBytes(groupId)));

/** Undefined while something that names the conversation is missing, or was never an id. */
export function sessionIdOf(
  { kind, groupId, peerDid }: SessionParts,
  own: Did | null | undefined,
): string | undefined {
  if (kind === 'group' || kind === 'privacy') {
    const group = receivedId(groupId);
    return group && groupSessionId(group);
  }
  const [me, peer] = [own, peerDid].map((did) => receivedId(didHex(did ?? '')));
  return me && peer ? directSessionId(me, peer) : undefined;
}
