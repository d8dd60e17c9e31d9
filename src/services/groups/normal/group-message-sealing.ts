import { GROUP_KEY_STEP } from '@/core/build-config';
import { serverTimeNow } from '@/core/server-clock';
import { bodyOf, type Did } from '@/lib/did';
import { CodedError, hasCode, logFailure } from '@/lib/errors';
import { openGroupText } from '@/services/crypto/social-crypto';
import { utf8Decode } from '@/services/crypto/utf8';
import type { EpochKey } from '@/services/groups/keys/epoch-key';
import { adoptByProof, isInReach } from '@/services/groups/keys/group-key-chain';
import { joinEpochsOf } from '@/services/groups/keys/group-key-serving';
import { heldGroupKeys } from '@/services/groups/keys/group-keyring';
import { sealingGroupKey } from '@/services/groups/keys/owed-rotation';
import {
  isKeyUnconfirmed,
  keysToTry,
  noteOpened,
  noteUnopened,
  putDerivedKeys,
} from '@/services/groups/keys/unconfirmed-keys';
import { cachedGroupMembers, listMembers } from '@/services/groups/requests/group-roster';
import type { GroupMembership, GroupSigner } from '@/services/groups/requests/group-types';
import {
  buildGroupBundle,
  type GroupSender,
  openGroupBundleRaw,
  verifyGroupBundleSig,
} from '@/services/groups/wire/group-bundle';
import type { GroupHead } from '@/services/groups/wire/group-head';
import {
  decodeGroupBundle,
  encodeGroupBundle,
  type GroupBundle,
} from '@/services/wire/relay-codec';

// Encrypts messages with the newest key. A message that arrives must be signed correctly. It names
// its key, which may have to be derived:
//
//     this device has the key ...................... decrypt the message
//     it has an older key, nobody was removed since,
//       and the key derived from that one fits ..... decrypt it, and keep all keys on the way
//     otherwise .................................... "held", until a member sends the key
//
// A removed member can derive all keys that follow from their last one. So no key after a removal
// may be derived: the list of members must show that somebody joined in each epoch since the older
// key.

/**
 * How long the store isn't asked again for a group's members, unless a message has a key of another
 * epoch.
 */
const ROSTER_HOLDS_MS = 60_000;

type OpenedGroupMessage =
  | { status: 'ok'; text: string; raw: Uint8Array }
  /** The key of the message hasn't arrived yet. */
  | { status: 'held'; keyEpoch: number };

const rosterReads = new Map<string, number>();

/** Fetches the members, unless that was done for this epoch within the last minute. */
async function readMembers(groupId: string, epoch: number): Promise<readonly GroupMembership[]> {
  const key = `${groupId}:${epoch}`;
  if (serverTimeNow() < (rosterReads.get(key) ?? 0) + ROSTER_HOLDS_MS) return [];
  const members = await listMembers(groupId).catch((error) => {
    // The store refuses the list of members to somebody who was removed from the group. That is
    // expected, so it isn't logged.
    if (!hasCode(error, 'ERR_NOT_MEMBER')) logFailure('[group] 成员名单读取失败:')(error);
  });
  if (members) rosterReads.set(key, serverTimeNow());
  return members ?? [];
}

async function stepAndOpen(self: Did, groupId: string, bundle: GroupBundle) {
  const held = await heldGroupKeys(self, groupId);
  const attempt = (members: readonly GroupMembership[]) => stepTo(bundle, groupId, held, members);
  const { keyEpoch } = bundle;
  if (!isInReach(held, keyEpoch, 'normal')) return null;
  const known = attempt(cachedGroupMembers(groupId, self));
  const found = known ?? attempt(await readMembers(groupId, keyEpoch));
  if (!found) return null;
  await putDerivedKeys(self, groupId, found.chain, true).catch(
    logFailure('[group] 推算出的群钥未能保存:'),
  );
  return found.raw;
}

/**
 * Encrypts a message with the group's newest key, and signs it. `head` contains the message's
 * number.
 */
export async function sealGroupOutgoing(
  signer: GroupSigner,
  groupId: string,
  head: GroupHead,
  body: string | Uint8Array,
): Promise<{ keyEpoch: number; content: Uint8Array }> {
  const current = await sealingGroupKey(signer.did, groupId);
  if (!current) {
    throw new CodedError('ERR_NO_GROUP_KEY', `[group] ${groupId} has no key here yet`);
  }
  const { keyEpoch, key } = current;
  const bundle = buildGroupBundle(signer, groupId, keyEpoch, head, key, body);
  return { keyEpoch, content: encodeGroupBundle(bundle) };
}

/** Decrypts a group message if the sender that it names has signed it. */
export async function openGroupIncoming(
  self: Did,
  groupId: string,
  content: Uint8Array,
  sender: GroupSender,
  accountKey: string,
): Promise<OpenedGroupMessage> {
  const bundle = decodeGroupBundle(content);
  const { keyEpoch } = bundle;
  const isOwn = self === sender.did;
  const author = bodyOf(sender.did);
  let failure: unknown;
  for (const key of await keysToTry(self, groupId, keyEpoch)) {
    try {
      const message = opened(openGroupBundleRaw(bundle, key, sender, accountKey));
      if (!isOwn) await noteOpened(self, groupId, { epoch: keyEpoch, key }, author);
      return message;
    } catch (error) {
      failure ??= error;
    }
  }
  if (failure) {
    // The message can't be decrypted, maybe because another member gave this device a false group
    // key. If it is signed correctly, it waits for the right one.
    const isSigned = verifyGroupBundleSig(bundle, sender, accountKey);
    if (!isSigned || !(await isKeyUnconfirmed(self, groupId, keyEpoch))) throw failure;
    if (!isOwn) await noteUnopened(self, groupId, keyEpoch, author);
    return { status: 'held', keyEpoch };
  }
  if (!verifyGroupBundleSig(bundle, sender, accountKey)) throw new Error('群消息鉴权无效');
  const raw = GROUP_KEY_STEP ? await stepAndOpen(self, groupId, bundle) : null;
  return raw ? opened(raw) : { status: 'held', keyEpoch };
}

const opened = (raw: Uint8Array): OpenedGroupMessage => ({
  status: 'ok',
  text: utf8Decode(raw),
  raw,
});

function stepTo(
  { nonce, ciphertext, keyEpoch }: GroupBundle,
  groupId: string,
  held: readonly EpochKey[],
  members: readonly GroupMembership[],
): { chain: EpochKey[]; raw: Uint8Array } | null {
  let raw: Uint8Array | undefined;
  const chain = adoptByProof(held, {
    target: keyEpoch,
    kind: 'normal',
    groupId,
    isJoinEpoch: joinEpochsOf(members),
    proof(key) {
      try {
        raw = openGroupText(key, nonce, ciphertext, groupId, keyEpoch);
        return true;
      } catch {
        return false;
      }
    },
  });
  return chain && raw ? { chain, raw } : null;
}
