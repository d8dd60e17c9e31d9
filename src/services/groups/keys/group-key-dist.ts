import { bodyOf, type Did } from '@/lib/did';
import type { KeyDistFrame } from '@/services/groups/requests/group-types';
import { decodeKeyDistFrame } from './group-key-frames';

interface Distribution {
  self: Did;
  sender: Did;
  owner: Did;
  /** Whoever may hand out keys besides the owner. */
  allowed?: readonly Did[];
}

/** Takes in the key of a frame, and leaves the announcement key in it to the caller. */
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
