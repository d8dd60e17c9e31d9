import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { equals } from 'uint8arrays/equals';
import { GROUP_KEY_STEP } from '@/core/build-config';
import { logFailure } from '@/lib/errors';
import type { GroupIdentity, KeyPair } from '@/services/crypto';
import { toX25519Pair } from '@/services/crypto/primitives';
import { holdAnnouncementKey } from '@/services/groups/announcements/announcement-reader';
import { isKeyTaken } from '@/services/groups/keys/derive-epoch-key';
import type { EpochKey } from '@/services/groups/keys/epoch-key';
import { OWN_DEVICE } from '@/services/groups/keys/key-votes';
import { notePastRemovals } from '@/services/groups/keys/past-removals';
import { readPrivacyKeyStep, setPrivacyKeyStep } from '@/services/groups/keys/privacy-key-step';
import {
  isKeyConfirmed,
  isKeyDisputed,
  mayGiveKey,
  putGivenKey,
  putOwnersKey,
} from '@/services/groups/keys/unconfirmed-keys';
import { getGroupOwnerAnon } from '@/services/groups/privacy/privacy-gk';
import type { PrivacyGroupMember } from '@/services/groups/requests/group-types';
import { checkPrivacyMember } from '@/services/groups/requests/privacy-group-requests';
import {
  cachedPrivacyRoster,
  getPrivacyRoster,
} from '@/services/groups/requests/privacy-group-roster';
import { claimKeyUpdate } from '@/services/groups/wire/privacy-group-transport';
import type { GroupFlowPorts } from '@/services/relay/groups/group-flow-ports';
import type { KeyRecoveries } from '@/services/relay/groups/keys/key-recoveries';
import { decodeKeyUpdate, type KeyUpdate, type Message } from '@/services/wire/relay-codec';
import { asMember, type PrivacyMember, type Step } from './as-member';
import { steppedEpochs } from './join-epochs';

interface KeyClaimsPorts
  extends Pick<GroupFlowPorts, 'account' | 'announcements' | 'chats' | 'groupStore'> {
  recoveries: KeyRecoveries;
  pullGroup(groupId: string): Promise<boolean>;
  /**
   * Notes that a member has sent keys in the group, so that this device doesn't answer the request
   * for them as well.
   */
  noteKeyUpdate(groupId: string, deviceId: string): void;
  /** Asks for the group's key, or makes a new one, if this user owns it and members disagree. */
  keepPrivacyKeys(groupId: string): Promise<void>;
  /** Removes the group from the user's list if the store says that they are no longer a member. */
  checkRemoval(groupId: string, keyEpoch: number): Promise<unknown>;
}

type Roster = readonly PrivacyGroupMember[];

/**
 * "wait" if the store couldn't be asked whether the sender of a key may give keys: the message is
 * then fetched again later. Undefined if the message is dealt with.
 */
type Claim = 'wait' | undefined;

/**
 * Takes keys that others have encrypted for this member:
 *
 *     from the owner ....... any key that this device hasn't got from the owner yet
 *     from a member ........ a key for which this device has no better source than other members,
 *                            if the store lists the sender and knows the epoch
 *     from anybody else .... none
 *
 * Otherwise a removed member could give the group its next key, and read on.
 */
export function createKeyClaims(ports: KeyClaimsPorts) {
  const { chats, groupStore, recoveries } = ports;

  /** A new key often means that a member was removed, so the list of members is read again. */
  const readRoster = async (
    groupId: string,
    identity: GroupIdentity,
  ): Promise<Roster | undefined> =>
    (
      await getPrivacyRoster(groupId, identity).catch(
        logFailure('[privacy] roster read to authenticate a seal failed:'),
      )
    )?.members;

  /**
   * Whether this message with a group key is from a member. Anybody can publish on the group's
   * topic. If this device took a false message for a member's answer, it wouldn't answer those who
   * ask for the key.
   */
  async function isGenuine({ did, groupId, identity }: PrivacyMember, message: Message) {
    const owner = await getGroupOwnerAnon(did, groupId);
    const active = cachedPrivacyRoster(groupId, identity).filter(
      ({ status }) => status === 'active',
    );
    const deviceId = sealerOf(message);
    const sealer = [owner ?? '', ...active.map(({ signPub }) => signPub)].find((signPub) =>
      signPub.startsWith(deviceId),
    );
    if (!sealer) return false;
    return claimKeyUpdate(message, identity.box, hexToBytes(sealer)).status !== 'invalid';
  }

  /** The group's current epoch, as the store has it. */
  const readEpoch = async (groupId: string, { sign }: GroupIdentity): Promise<number | undefined> =>
    (
      await checkPrivacyMember(groupId, sign.publicKey).catch(
        logFailure('[privacy] epoch of a member seal not checked:'),
      )
    )?.keyEpoch;

  /**
   * Notes who was removed before the newest key was made, as soon as the store has confirmed that
   * the group has no newer one. Never fails.
   */
  async function noteRemovals(
    { did, groupId, identity }: PrivacyMember,
    members: readonly PrivacyGroupMember[],
  ): Promise<void> {
    const epoch = await readEpoch(groupId, identity);
    if (epoch !== undefined) await notePastRemovals(did, groupId, members);
  }

  async function claim(
    member: PrivacyMember,
    message: Message,
    update: KeyUpdate,
    step: Step,
  ): Promise<'taken' | Claim> {
    const { did, groupId, identity, signPub, isOwner } = member;
    const box = recipientOf(update, identity);
    if (GROUP_KEY_STEP ? !box : isOwner) return undefined;
    if (await step(isKeyConfirmed(did, groupId, update.keyEpoch))) return undefined;
    const owner = await step(getGroupOwnerAnon(did, groupId));
    if (!owner) return undefined;

    const deviceId = sealerOf(message);
    const isSealer = (each: PrivacyGroupMember) =>
      each.status === 'active' && each.signPub.startsWith(deviceId);
    const isByOwner = !GROUP_KEY_STEP || owner.startsWith(deviceId);
    const giver = signPub.startsWith(deviceId) ? OWN_DEVICE : deviceId;
    const mayGive = isByOwner || (await step(mayGiveKey(did, groupId, update.keyEpoch, giver)));
    if (!mayGive) return undefined;
    const claimFrom = (sealer: string) =>
      claimKeyUpdate(message, box ?? identity.box, hexToBytes(sealer));
    // Drops a message that only claims to be from the owner. Anybody can make one up, and the store
    // must not be asked about each of them.
    if (isByOwner && claimFrom(owner).status === 'invalid') return undefined;
    const members = await step(readRoster(groupId, identity));
    if (!members && !isByOwner) return 'wait';
    const sealer = isByOwner ? owner : members?.find(isSealer)?.signPub;
    const own = members?.find((each) => each.signPub === signPub);
    if (!sealer || (!own && !isByOwner)) return undefined;

    const claimed = claimFrom(sealer);
    if (claimed.status === 'not-recipient') await ports.checkRemoval(groupId, claimed.keyEpoch);
    if (claimed.status !== 'ok') return undefined;
    const { keyEpoch, key } = claimed;
    if (GROUP_KEY_STEP && own && keyEpoch < own.joinedEpoch) return undefined;
    if (!isByOwner) {
      const newest = await step(readEpoch(groupId, identity));
      if (newest === undefined) return 'wait';
      if (keyEpoch > newest) return undefined;
      const isJoinEpoch = await step(steppedEpochs(did, groupId, members ?? []));
      const joins = { kind: 'privacy', isOwner, isJoinEpoch } as const;
      const isTaken = isKeyTaken(did, groupId, { epoch: keyEpoch, key }, giver, joins);
      if (!(await step(isTaken))) return undefined;
    }

    await step(
      isByOwner
        ? putOwnersKey(did, groupId, keyEpoch, key)
        : putGivenKey(did, groupId, { epoch: keyEpoch, key }, giver),
    );
    const joins = members?.map(({ joinedEpoch }) => joinedEpoch) ?? [];
    const isNewest = joins.length > 0 && keyEpoch >= Math.max(1, ...joins);
    if (members && isNewest) void noteRemovals(member, members);
    // Whether the received key is the one from when the user joined, and this device doesn't derive
    // keys yet. The keys that the group got later, because others joined, can be derived from it.
    const isFirst =
      keyEpoch === own?.joinedEpoch && (await step(readPrivacyKeyStep(did, groupId))) === null;
    if (GROUP_KEY_STEP && (isNewest || isFirst)) {
      await step(setPrivacyKeyStep(did, groupId, keyEpoch));
    }
    return 'taken';
  }

  return {
    async claimPrivacyKeyUpdate(message: Message, isLive: boolean): Promise<Claim> {
      const update = decode(message);
      if (!update) return undefined;
      const groupId = bytesToHex(update.groupId);
      const outcome = await asMember(ports, groupId, async (member, step) => {
        if (isLive && (await isGenuine(member, message))) {
          ports.noteKeyUpdate(groupId, sealerOf(message));
        }
        return claim(member, message, update, step);
      });
      if (outcome !== 'taken') return outcome;

      const did = ports.account.session()?.did;
      const isOwner = groupStore.getMyGroup(groupId)?.role === 'owner';
      if (isOwner && did && (await isKeyDisputed(did, groupId, update.keyEpoch))) {
        const failed = logFailure('[privacy] disputed group key not settled:');
        ports.keepPrivacyKeys(groupId).catch(failed);
      } else {
        recoveries.clearKeyRecovery(groupId);
        groupStore.setGroupRecovering(groupId, false);
      }
      const sending = chats.flushOutboxForGroup(groupId);
      sending.catch(logFailure('[privacy] sending what waited for a key failed:'));
      // A key that came over the relay may decrypt earlier messages, so they are pulled. If the key
      // came with a pull, that pull reads them again by itself.
      if (isLive) ports.pullGroup(groupId).catch(logFailure('[privacy] pull failed:'));
      return undefined;
    },

    /**
     * Takes a key that a member has sent, because this device may need it to decrypt what the owner
     * has announced to the group.
     */
    takePrivacyAnnouncementKey: async (groupId: string, key: EpochKey): Promise<void> => {
      await asMember(ports, groupId, async ({ did }, step) => {
        const isHeld = await step(holdAnnouncementKey(did, groupId, key));
        // Reads the announcement again, now with this key. That may take a while, so it isn't
        // awaited. It never fails.
        if (isHeld) void ports.announcements.refreshAnnouncement(did, groupId, true);
      });
    },
  };
}

/** The sender's device id, which is the start of their signing key. */
const sealerOf = ({ messageId }: Message): string =>
  bytesToHex(messageId?.senderDeviceId ?? new Uint8Array());

/**
 * The key pair of this member for which a message's group key was encrypted. For the group's owner,
 * members use the signing key, because the store has no other one.
 */
const recipientOf = ({ entries }: KeyUpdate, { sign, box }: GroupIdentity): KeyPair | undefined =>
  [box, toX25519Pair(sign)].find(({ publicKey }) =>
    entries.some(({ boxPub }) => equals(boxPub, publicKey)),
  );

/** Decodes a message that hands out a private group's key. Null for damaged bytes. */
function decode({ messageContent }: Message): KeyUpdate | null {
  try {
    return decodeKeyUpdate(messageContent);
  } catch (error) {
    logFailure('[privacy] undecodable key update:')(error);
    return null;
  }
}
