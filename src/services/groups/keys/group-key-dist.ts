import { bodyOf, type Did } from '@/lib/did';
import type { KeyDistFrame } from '@/services/groups/requests/group-types';
import { decodeKeyDistFrame } from './group-key-frames';

interface Distribution {
  self: Did;
  sender: Did;
  owner: Did;
  /** Members who may send keys, besides the owner. */
  allowed?: readonly Did[];
}

/**
 * Stores the group key that a member's message contains. The message may also contain the key of
 * the group's announcement, which the caller has to store.
 */
export async function ingestKeyDist(
  putGroupKey: (did: Did, groupId: string, epoch: number, key: Uint8Array) => Promise<unknown>,
  { self, sender, owner, allowed = [] }: Distribution,
  bytes: Uint8Array,
): Promise<KeyDistFrame> {
  const frame = decodeKeyDistFrame(bytes);
  if (![owner, ...allowed].some((did) => bodyOf(did) === bodyOf(sender))) {
    throw new Error('[group-key-dist] 群钥非本群群主/在册成员下发,拒收');
  }
  await putGroupKey(self, frame.groupId, frame.keyEpoch, frame.key);
  return frame;
}
