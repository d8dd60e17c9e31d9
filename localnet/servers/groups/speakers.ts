/** Decides whose group messages the store keeps. */

import { canonicalDid } from '@/lib/did';
import { anonVerifyCanonical } from '@/services/crypto/social-crypto';
import { privacyCanon } from '@/services/groups/requests/privacy-group-canon';
import { verifyGroupBundleSig } from '@/services/groups/wire/group-bundle';
import type { Message } from '@/services/wire/gen/common-v1-message';
import { messageKind } from '@/services/wire/message-kinds';
import { MSG_TYPE } from '@/services/wire/message-types';
import {
  decodeGroupBundle,
  decodeKeyUpdate,
  decodePrivacyGroupMessage,
} from '@/services/wire/relay-codec';
import { base64, hex } from '../../fields.ts';
import type { Group, Member, State } from '../../state.ts';

/** Whether an active member has signed the message for this group and may write this kind now. */
export function maySpeak(state: State, now: number, message: Message): boolean {
  const groupId = state.groupAddresses.get(base64(message.receiver)) ?? '';
  const group = state.groups.get(groupId);
  if (!group || group.isDissolved) return false;
  const signer = signerOf(state, groupId, group, message);
  const member = signer ? state.members.get(groupId, signer) : undefined;
  if (member?.status !== 'MEMBER_STATUS_ACTIVE') return false;
  return messageKind(message.messageType).isOpenToMuted || !isMuted(group, member, now);
}

function isMuted({ muteAllUntil }: Group, { role, muteUntil }: Member, now: number): boolean {
  return role !== 'MEMBER_ROLE_OWNER' && Math.max(Number(muteAllUntil), Number(muteUntil)) > now;
}

/**
 * Returns who signed the message: the member's identity in a normal group, and their public key in
 * a private one. Undefined if the signature is invalid.
 */
function signerOf(
  state: State,
  groupId: string,
  { kind }: Group,
  message: Message,
): string | undefined {
  try {
    if (kind === 'normal') return signingIdentity(state, groupId, message);
    return message.messageType === MSG_TYPE.PRIVACY_KEY_UPDATE
      ? sealingKey(state, groupId, message)
      : signingKey(groupId, message);
  } catch {
    // A message that can't be read has no valid signer.
    return undefined;
  }
}

function signingIdentity(
  { accounts, signers }: State,
  groupId: string,
  { sender, messageId, messageContent }: Message,
): string | undefined {
  const bundle = decodeGroupBundle(messageContent);
  const account = accounts.get(base64(sender));
  const isRevoked = signers.get(base64(bundle.grant?.signerPub ?? NOTHING))?.revoked;
  if (!messageId || !account || account.revoked || isRevoked) return undefined;
  const claimed = {
    did: canonicalDid(hex(sender)),
    deviceIdHex: hex(messageId.senderDeviceId),
    seq: Number(messageId.senderSeq),
  };
  const accountKey = hex(Buffer.from(account.accountIkPub, 'base64'));
  const holds =
    base64(bundle.groupId) === groupId && verifyGroupBundleSig(bundle, claimed, accountKey);
  return holds ? base64(sender) : undefined;
}

function signingKey(groupId: string, { messageContent }: Message): string | undefined {
  const content = decodePrivacyGroupMessage(messageContent);
  const { signPub, keyEpoch, nonce, ciphertext, anonSig } = content;
  const signed = privacyCanon.msg(hex(content.groupId), keyEpoch, signPub, nonce, ciphertext);
  const holds =
    base64(content.groupId) === groupId && anonVerifyCanonical(signPub, signed, anonSig);
  return holds ? base64(signPub) : undefined;
}

/**
 * Returns the signing key of the member who signed a key update. The message contains only the
 * first half of that key, as the sender's device id.
 */
function sealingKey({ members }: State, groupId: string, message: Message): string | undefined {
  const { keyEpoch, entries, sigOwner, ...content } = decodeKeyUpdate(message.messageContent);
  const signed = privacyCanon.keyUpdate(hex(content.groupId), keyEpoch, entries);
  const device = hex(message.messageId?.senderDeviceId ?? NOTHING);
  const sealer = members.list(groupId).find(({ ref }) => {
    const key = new Uint8Array(Buffer.from(ref, 'base64'));
    return hex(key).startsWith(device) && anonVerifyCanonical(key, signed, sigOwner);
  });
  return base64(content.groupId) === groupId ? sealer?.ref : undefined;
}

const NOTHING = new Uint8Array();
