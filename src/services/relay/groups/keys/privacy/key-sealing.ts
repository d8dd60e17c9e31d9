import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { GROUP_KEY_STEP } from '@/core/build-config';
import { toX25519 } from '@/services/crypto/primitives';
import { announcementKeyToShare } from '@/services/groups/announcements/announcement-reader';
import type { EpochKey } from '@/services/groups/keys/epoch-key';
import { planServe } from '@/services/groups/keys/group-key-serving';
import { heldGroupKeys } from '@/services/groups/keys/group-keyring';
import { traceKey } from '@/services/groups/keys/key-trace';
import { keysToGive, putDerivedKeys } from '@/services/groups/keys/unconfirmed-keys';
import type { PrivacyGroupMember } from '@/services/groups/requests/group-types';
import { getPrivacyRoster } from '@/services/groups/requests/privacy-group-roster';
import { frameAnnouncementKey } from '@/services/groups/wire/group-system-frames';
import {
  publishKeyUpdate,
  publishPrivacyGroupMessage,
} from '@/services/groups/wire/privacy-group-transport';
import type { GroupFlowPorts } from '@/services/relay/groups/group-flow-ports';
import { asPseudonym } from '@/services/relay/groups/group-sending';
import { asMember, type PrivacyMember, type Step } from './as-member';
import { steppedEpochs } from './join-epochs';

export interface LateAskers {
  /**
   * The members who have asked for keys, by signing key. The number tells how many keys the list
   * `given` held at their last request: only keys that were sent later answer it.
   */
  askers: { readonly [signPub: string]: number };
  /**
   * The group keys that were sent to members since the first request in `askers`. Each is written
   * as "epoch:box key". The box key is the public key for which it was encrypted.
   */
  given: string[];
}

/**
 * Which members are sent a group key. "newcomers" are those who joined in a later epoch than that
 * of the newest group key on this device. `signPub` names a single member.
 */
export type Recipients = 'everybody' | 'newcomers' | { signPub: string } | LateAskers;

/**
 * Whether keys were sent. "stuck": the owner can't derive the group key that a newcomer needs, or
 * has it only from members, so a new one must be made.
 */
export type Sealed = 'sent' | 'nothing' | 'stuck';

interface Envelope extends EpochKey {
  boxPubs: string[];
}

export type KeySealing = ReturnType<typeof createKeySealing>;

/** Publishes keys of a private group on its topic, encrypted for the members who may have them. */
export function createKeySealing(
  ports: Pick<GroupFlowPorts, 'account' | 'announcements' | 'groupStore'>,
) {
  /** The last key message for each group, so that the same one isn't published twice. */
  const published = new Map<string, string>();

  async function publish(
    member: PrivacyMember,
    envelopes: readonly Envelope[],
    to: Recipients,
    step: Step,
  ): Promise<boolean> {
    const { groupId } = member;
    let isSent = false;
    for (const { epoch, key, boxPubs } of envelopes) {
      const content = `${epoch}:${boxPubs.sort()}`;
      if (typeof to === 'string' && published.get(groupId) === content) continue;
      const transport = ports.account.transport();
      if (!transport) throw new Error('relay-service 未启动');
      const sending = await step(asPseudonym(transport, member));
      await publishKeyUpdate(sending, { keyEpoch: epoch, key }, boxPubs.map(hexToBytes));
      traceKey('sent', groupId, { epoch, members: boxPubs.length });
      published.set(groupId, content);
      isSent = true;
    }
    return isSent;
  }

  /**
   * Members who joined after the group's announcement was written can't read it with the group's
   * keys, so they are sent the announcement's key.
   */
  async function shareAnnouncementKey(
    member: PrivacyMember,
    recipients: readonly PrivacyGroupMember[],
    { epoch: keyEpoch, key }: EpochKey,
    step: Step,
  ): Promise<void> {
    const { did, groupId, isOwner } = member;
    await step(ports.announcements.readyAnnouncement(did, groupId, { isPrivacy: true, isOwner }));
    if (!GROUP_KEY_STEP) return;
    const shared = await step(announcementKeyToShare(did, groupId));
    const transport = ports.account.transport();
    const isNeeded = shared && recipients.some(({ joinedEpoch }) => joinedEpoch > shared.epoch);
    if (!isNeeded || !transport) return;
    const sending = await step(asPseudonym(transport, member));
    await publishPrivacyGroupMessage(sending, { keyEpoch, key }, frameAnnouncementKey(shared));
  }

  async function seal(member: PrivacyMember, to: Recipients, step: Step): Promise<Sealed> {
    const { did, groupId, identity, signPub, isOwner } = member;
    const newest = (await step(heldGroupKeys(did, groupId))).at(-1);
    if (!newest) return 'nothing';
    const { members } = await step(getPrivacyRoster(groupId, identity));
    // Must run before the keys are read: it looks up the epoch from whose key later ones are
    // derived. That epoch is saved only after its key, so the key is then always found.
    const isJoinEpoch = await step(steppedEpochs(did, groupId, members));
    const held = await step(keysToGive(did, groupId, isOwner));
    // A key that is newer than the list may have been made to keep out somebody who is still on it,
    // so the list is read again.
    const listed = Math.max(newest.epoch, ...members.map(({ joinedEpoch }) => joinedEpoch));
    if (held.some(({ epoch }) => epoch > listed)) return seal(member, to, step);
    const active = members.filter(({ status }) => status === 'active');
    const isNew = ({ joinedEpoch }: PrivacyGroupMember) => joinedEpoch > newest.epoch;
    const recipients = active.filter((each) => isMeant(each, to, isNew));
    const maySeal = isOwner || active.some((each) => each.signPub === signPub);
    if (!maySeal || recipients.length === 0) return 'nothing';

    const plans = recipients.map((recipient) => {
      const sameAccount = recipient.signPub === signPub;
      const requester = { joinedEpoch: recipient.joinedEpoch, active: true, sameAccount };
      const plan = GROUP_KEY_STEP
        ? planServe({ kind: 'privacy', groupId, held, requester, isJoinEpoch })
        : { give: held.slice(-1), derived: [] };
      const boxPub = sameAccount ? bytesToHex(identity.box.publicKey) : boxPubOf(recipient);
      return { ...plan, boxPub };
    });
    if (isOwner && plans.some(({ give }) => give.length === 0)) return 'stuck';

    const derived = plans.flatMap((plan) => plan.derived);
    if (derived.length > 0) await step(putDerivedKeys(did, groupId, derived, isOwner));
    const envelopes = envelopesFor(plans, to);
    const isSent = await publish(member, envelopes, to, step);
    if (isSent && to !== 'everybody') {
      const last = envelopes.reduce((a, b) => (a.epoch > b.epoch ? a : b));
      await shareAnnouncementKey(member, recipients, last, step);
    }
    return isSent ? 'sent' : 'nothing';
  }

  return {
    /**
     * Sends a private group's keys to the members named by `to`. Fails if the store or the relay
     * can't be reached.
     */
    sealPrivacyKeys: async (groupId: string, to: Recipients): Promise<Sealed> =>
      (await asMember(ports, groupId, (member, step) => seal(member, to, step))) ?? 'nothing',

    forgetPublished: (groupId: string): void => void published.delete(groupId),
  };
}

/**
 * The public key with which group keys are encrypted for a member. The store has none for the
 * group's owner, who didn't join by an invitation. So the owner's signing key serves for both.
 */
const boxPubOf = ({ boxPub, signPub }: PrivacyGroupMember): string =>
  boxPub || bytesToHex(toX25519(hexToBytes(signPub)));

function isMeant(
  member: PrivacyGroupMember,
  to: Recipients,
  isNew: (member: PrivacyGroupMember) => boolean,
): boolean {
  if (typeof to === 'object') {
    if ('signPub' in to) return member.signPub === to.signPub;
    const { signPub, joinedEpoch, boxPub } = member;
    const askedAt = to.askers[signPub] ?? -1;
    return to.given.lastIndexOf(`${joinedEpoch}:${boxPub}`) < askedAt;
  }
  // After somebody has joined, members derive the new key from the last one, but only if
  // `GROUP_KEY_STEP` is on. Otherwise they all have to be sent the new key.
  return to === 'everybody' || !GROUP_KEY_STEP || isNew(member);
}

/**
 * Chooses which of the keys are sent. A member named by `signPub` gets all. Members whose requests
 * nobody has answered yet (`LateAskers`) get the newest and the oldest. From the oldest they can
 * derive the later ones, up to the next removal of a member. Everybody else gets only the newest.
 */
function chooseKeys(give: readonly EpochKey[], to: Recipients): readonly EpochKey[] {
  if (typeof to === 'object' && 'signPub' in to) return give;
  const epochs = give.map(({ epoch }) => epoch);
  const first = typeof to === 'object' ? Math.min(...epochs) : undefined;
  const newest = Math.max(...epochs);
  return give.filter(({ epoch }) => epoch === newest || epoch === first);
}

/** Lists, for each epoch, the members who get its key. One message brings it to all of them. */
function envelopesFor(
  plans: readonly { give: readonly EpochKey[]; boxPub: string }[],
  to: Recipients,
): Envelope[] {
  const envelopes = new Map<number, Envelope>();
  for (const { give, boxPub } of plans) {
    if (!/^[0-9a-f]{64}$/.test(boxPub)) continue;
    for (const { epoch, key } of chooseKeys(give, to)) {
      const envelope = envelopes.get(epoch) ?? { epoch, key, boxPubs: [] };
      envelope.boxPubs.push(boxPub);
      envelopes.set(epoch, envelope);
    }
  }
  return [...envelopes.values()];
}
