import { type Did, didHex } from '@/lib/did';
import { groupAddr, sessionAddr } from '@/services/relay/addresses';
import { bytesToHex, hexToBytes } from '@/services/store/bytes';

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

/** Undefined while something that names the conversation is missing. */
export function sessionIdOf(
  { kind, groupId, peerDid }: SessionParts,
  own: Did | null | undefined,
): string | undefined {
  if (kind === 'group' || kind === 'privacy') return groupId ? groupSessionId(groupId) : undefined;
  return own && peerDid ? directSessionId(own, peerDid) : undefined;
}
