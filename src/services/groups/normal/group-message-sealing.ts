import { GROUP_KEY_STEP } from '@/core/build-config';
import { serverTimeNow } from '@/core/server-time';
import { type Did, normalizeDid } from '@/lib/did';
import { hasCode, logFailure } from '@/lib/errors';
import { openGroupText } from '@/services/crypto/social-crypto';
import { utf8Decode } from '@/services/crypto/utf8';
import { isKeyInDoubt } from '@/services/groups/keys/doubtful-keys';
import type { EpochKey } from '@/services/groups/keys/epoch-key';
import { adoptByProof, isInReach } from '@/services/groups/keys/group-key-chain';
import { joinEpochsOf } from '@/services/groups/keys/group-key-serving';
import { getGroupKey, heldGroupKeys, putGroupKeys } from '@/services/groups/keys/group-keyring';
import { sealingGroupKey } from '@/services/groups/keys/owed-rotation';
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

/** A look at the members settles for so long how an epoch began. */
const ROSTER_HOLDS_MS = 60_000;

export type OpenedGroupMessage =
  | { status: 'ok'; text: string; raw: Uint8Array }
  /** Its key isn't here yet. */
  | { status: 'held'; keyEpoch: number };

/**
 * Seals under the newest key. Opens with the key that a message names, which often has to be found:
 *
 *     held in the ring ............................. open
 *     else, the message is signed as it should be
 *       and only joins lie between a held key and it,
 *       and the key stepped to opens it ............ open, and keep all keys on the way
 *     else ......................................... "held", until somebody sends the key
 *
 * Somebody who was removed knows all keys that can be stepped to from theirs. That is why a step must
 * not cross a removal, and the members have to be asked for before.
 */
export function createGroupMessageSealing() {
  const rosterReads = new Map<string, number>();

  /** Asks the store, unless that was done for this epoch just now. */
  async function readMembers(groupId: string, epoch: number): Promise<readonly GroupMembership[]> {
    const key = `${groupId}:${epoch}`;
    if (serverTimeNow() < (rosterReads.get(key) ?? 0) + ROSTER_HOLDS_MS) return [];
    const members = await listMembers(groupId).catch((error) => {
      // Whoever was just removed isn't told, and has no way to the newer keys either.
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
    await putGroupKeys(self, groupId, found.chain).catch(
      logFailure('[group] 推算出的群钥未能保存:'),
    );
    return found.raw;
  }

  return {
    /** The head holds the message's number. */
    async sealGroupOutgoing(
      signer: GroupSigner,
      groupId: string,
      head: GroupHead,
      body: string | Uint8Array,
    ): Promise<{ keyEpoch: number; content: Uint8Array }> {
      const current = await sealingGroupKey(signer.did, groupId);
      if (!current) throw new Error(`[group] ${groupId} 无群钥,无法发送(需先建群/入群收钥)`);
      const { keyEpoch, key } = current;
      const bundle = buildGroupBundle(signer, groupId, keyEpoch, head, key, body);
      return { keyEpoch, content: encodeGroupBundle(bundle) };
    },

    /** Fails for what the sender can't have sealed. */
    async openGroupIncoming(
      selfDid: Did,
      groupId: string,
      content: Uint8Array,
      sender: GroupSender,
      accountKey: string,
    ): Promise<OpenedGroupMessage> {
      const self = normalizeDid(selfDid);
      const bundle = decodeGroupBundle(content);
      const { keyEpoch } = bundle;
      const key = await getGroupKey(self, groupId, keyEpoch);
      if (key) {
        try {
          return opened(openGroupBundleRaw(bundle, key, sender, accountKey));
        } catch (error) {
          // The message may be right, and the key false.
          const isSigned = verifyGroupBundleSig(bundle, sender, accountKey);
          if (!isSigned || !(await isKeyInDoubt(self, groupId, keyEpoch))) throw error;
          return { status: 'held', keyEpoch };
        }
      }
      if (!GROUP_KEY_STEP) return { status: 'held', keyEpoch };
      if (!verifyGroupBundleSig(bundle, sender, accountKey)) throw new Error('群消息鉴权无效');
      const raw = await stepAndOpen(self, groupId, bundle);
      return raw ? opened(raw) : { status: 'held', keyEpoch };
    },
  };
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
