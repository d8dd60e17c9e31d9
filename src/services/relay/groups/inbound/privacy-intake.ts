import { bytesToHex } from '@noble/hashes/utils.js';
import { equals } from 'uint8arrays/equals';
import { GROUP_KEY_STEP } from '@/core/build-config';
import { hasCode, logFailure } from '@/lib/errors';
import type { GroupIdentity } from '@/services/crypto';
import type { DeviceSession } from '@/services/e2ee/device-record';
import {
  adoptByProof,
  heldMessageDisposition,
  isInReach,
} from '@/services/groups/keys/group-key-chain';
import { getGroupKey, heldGroupKeys } from '@/services/groups/keys/group-keyring';
import { setPrivacyKeyStep } from '@/services/groups/keys/privacy-key-step';
import {
  isKeyConfirmed,
  isKeyUnconfirmed,
  keysToTry,
  noteOpened,
  noteUnopened,
  putDerivedKeys,
} from '@/services/groups/keys/unconfirmed-keys';
import { getGroupOwnerAnon } from '@/services/groups/privacy/privacy-gk';
import type { PrivacyGroupMember } from '@/services/groups/requests/group-types';
import { noteOwnersEpoch } from '@/services/groups/requests/known-epochs';
import {
  cachedPrivacyRoster,
  getPrivacyRoster,
} from '@/services/groups/requests/privacy-group-roster';
import {
  parsePrivacyGroupMessage,
  parsePrivacyKeyReq,
  parsePrivacyReadReceipt,
} from '@/services/groups/wire/privacy-group-transport';
import {
  openPrivacyReadReferences,
  type PrivacyReadReceipt,
} from '@/services/groups/wire/privacy-read-payload';
import type { GroupFlowPorts } from '@/services/relay/groups/group-flow-ports';
import { isSinceJoining } from '@/services/relay/groups/group-members';
import type { GroupKeyFlows } from '@/services/relay/groups/keys/group-key-flows';
import { privacyJoinEpochsOf } from '@/services/relay/groups/keys/privacy/join-epochs';
import { privacyIdentityMatches } from '@/services/relay/groups/privacy-identity';
import { MSG_TYPE } from '@/services/wire/message-types';
import {
  decodeKeyUpdate,
  decodePrivacyGroupMessage,
  type Message,
} from '@/services/wire/relay-codec';
import { type GroupReader, type Intake, type LiveIntake, NO_MEMBER } from './intake';
import { createPrivacyMerge } from './privacy-merge';
import { createReadingKeys } from './reading-keys';

interface PrivacyIntakePorts extends Pick<GroupFlowPorts, 'account' | 'chats' | 'groupStore'> {
  keys: Pick<
    GroupKeyFlows,
    | 'answerPrivacyKeyReq'
    | 'claimPrivacyKeyUpdate'
    | 'keepPrivacyKeys'
    | 'noteMissingPrivacyKey'
    | 'noteStoredKeyUpdate'
    | 'takePrivacyAnnouncementKey'
  >;
}

/** The receiving identity, with its pseudonym in the group. */
interface Recipient {
  session: DeviceSession;
  groupId: string;
  identity: GroupIdentity;
}

type Roster = readonly PrivacyGroupMember[];

export type PrivacyIntake = ReturnType<typeof createPrivacyIntake>;

/**
 * Takes in what comes for a private group, where senders are only known by their signing keys:
 *
 *     a key, or a request for one ....... for the code that handles keys
 *     live, by an active member ......... decrypted and merged
 *     live, by anybody else ............. the store is asked, which keeps only what members sent
 *     stored, by a member or former one . decrypted and merged, or held until its key is here
 *     stored, by a stranger ............. left out, and noted as a doubt
 *     stored, its key can't come ........ left out, and noted as a doubt unless it was written
 *                                         before this user joined
 *
 * Only the store says who is a member and which epochs there are. For each doubt, `doubt-review`
 * finds out whether the store has lied.
 */
export function createPrivacyIntake(ports: PrivacyIntakePorts) {
  const { account, chats, groupStore, keys } = ports;
  const merge = createPrivacyMerge(ports, keys);
  const isKeyNew = createReadingKeys();

  const isCurrent = ({ session, groupId, identity }: Recipient): Promise<boolean> =>
    privacyIdentityMatches(ports, session, groupId, bytesToHex(identity.sign.publicKey));

  async function takeStoredKey(message: Message, to: Recipient): Promise<Intake> {
    const update = attempt(() => decodeKeyUpdate(message.messageContent));
    if (!update || bytesToHex(update.groupId) !== to.groupId) return 'done';
    const deviceId = bytesToHex(message.messageId?.senderDeviceId ?? new Uint8Array());
    keys.noteStoredKeyUpdate(to.groupId, update, deviceId);
    const { keyEpoch } = update;
    const { did } = to.session;
    if (await isKeyConfirmed(did, to.groupId, keyEpoch)) return 'done';
    const former = await keysToTry(did, to.groupId, keyEpoch);
    const outcome = await keys.claimPrivacyKeyUpdate(message, false);
    if (outcome === 'wait') return { held: keyEpoch };
    const isNew = (key: Uint8Array) => !former.some((each) => equals(each, key));
    return (await keysToTry(did, to.groupId, keyEpoch)).some(isNew) ? 'key' : 'done';
  }

  /** Applies a receipt. One that can't be decrypted is dropped. */
  async function applyReceipt(
    receipt: PrivacyReadReceipt,
    to: Recipient,
    readRoster: () => Promise<Roster>,
  ): Promise<void> {
    const { session, groupId, identity } = to;
    const { marks, exact } = receipt;
    const deviceHex = bytesToHex(identity.sign.publicKey);
    const own = marks.filter(({ signPubHex }) => signPubHex === deviceHex);
    if (own.length === 0) return;
    const open = (key: Uint8Array) => attempt(() => openPrivacyReadReferences(receipt, key));
    const opens = (key: Uint8Array) => open(key) !== null;
    // The key that decrypts the receipt. If somebody has just joined the group, this device may
    // have to derive it from an older key.
    const key =
      exact &&
      ((await getGroupKey(session.did, groupId, exact.epoch)) ??
        (GROUP_KEY_STEP && (await adopt(to, exact.epoch, opens, readRoster))));
    if ((exact && !key) || !(await isCurrent(to))) return;
    const references = key ? open(key) : undefined;
    if (references === null) return;
    const read = own.map(({ seq }) => ({ deviceHex, seq }));
    chats.markGroupSentRead(groupId, read, references);
  }

  /**
   * Derives the key that a message needs from an older one that this device has. That works over
   * all epochs that began because somebody joined.
   */
  async function adopt(
    to: Recipient,
    target: number,
    proof: (key: Uint8Array) => boolean,
    readRoster: () => Promise<Roster>,
  ): Promise<Uint8Array | null> {
    const { session, groupId, identity } = to;
    const held = await heldGroupKeys(session.did, groupId);
    const stepWith = (members: Roster) =>
      adoptByProof(held, {
        ...{ target, kind: 'privacy', groupId, proof },
        isJoinEpoch: privacyJoinEpochsOf(members),
      });
    if (!isInReach(held, target, 'privacy')) return null;
    const known = stepWith(cachedPrivacyRoster(groupId, identity));
    const chain = known ?? stepWith(await readRoster().catch(nobody));
    if (!chain || !(await isCurrent(to))) return null;

    const key = chain.at(-1)?.key ?? null;
    // On a full disk, the message is shown all the same, and the next one derives the key again.
    const isSaved = await putDerivedKeys(session.did, groupId, chain, true).then(
      () => true,
      logFailure('[privacy] derived keys not saved:'),
    );
    // If this device already had a newer key, no text in its outbox has waited for the key that was
    // just derived.
    if (!isSaved || held.some(({ epoch }) => epoch > target)) return key;
    await setPrivacyKeyStep(session.did, groupId, target).catch(
      logFailure('[privacy] first key to derive from not noted:'),
    );
    groupStore.setGroupRecovering(groupId, false);
    chats
      .flushOutboxForGroup(groupId)
      .catch(logFailure('[privacy] sending what waited for a key failed:'));
    return key;
  }

  async function hold(keyEpoch: number, message: Message, to: Recipient): Promise<Intake> {
    const { groupId, identity } = to;
    if (await mayGetKey(keyEpoch, cachedPrivacyRoster(groupId, identity), to)) {
      // If the message shows that this owner's key is false, this asks for the right one, and
      // finally makes a new one.
      const log = logFailure('[privacy] disputed key not settled:');
      if (groupStore.getMyGroup(groupId)?.role === 'owner') {
        keys.keepPrivacyKeys(groupId).catch(log);
      }
      return { held: keyEpoch };
    }
    if (!isSinceJoining(groupStore, groupId, message)) return 'done';
    return { doubt: { sender: readHead(message, groupId).sender, word: { epoch: keyEpoch } } };
  }

  /**
   * Whether this user can get the epoch's key. They can't if the epoch began before they joined, or
   * if the store says that it hasn't begun or that they were removed from the group. Otherwise,
   * this also asks other members for the key.
   */
  const mayGetKey = async (
    keyEpoch: number,
    members: Roster,
    { groupId, identity }: Recipient,
  ): Promise<boolean> =>
    isReadable(keyEpoch, members, identity) && keys.noteMissingPrivacyKey(groupId, keyEpoch);

  /** Decrypts a message and adds it to the chat. `readRoster` asks the store for the members. */
  async function open(
    message: Message,
    to: Recipient,
    readRoster: () => Promise<Roster>,
    isLive: boolean,
  ): Promise<Intake> {
    const { session, groupId, identity } = to;
    const received = await parsePrivacyGroupMessage(
      message,
      bytesToHex(identity.sign.publicKey),
      async (_, keyEpoch, opens) => {
        const { did } = session;
        const known = await keysToTry(did, groupId, keyEpoch);
        const { sender } = readHead(message, groupId);
        const isOwn = sender === bytesToHex(identity.sign.publicKey);
        const key = known.find(opens);
        if (!(await isKeyUnconfirmed(did, groupId, keyEpoch))) {
          // The sender has a false key, perhaps from the only member who was online when they asked
          // for one. Giving them the right one makes them send the text again.
          const request = { gid: groupId, signPubHex: sender };
          if (known.length > 0 && !key && !isOwn) keys.answerPrivacyKeyReq(message, request, true);
          return known[0] ?? null;
        }
        // If no key fits, this device may only have false ones, which members have sent. The
        // message itself may be fine.
        if (isOwn) return key ?? null;
        // Members who send keys are only known by the first half of their signing key.
        const author = sender.slice(0, 32);
        if (key) await noteOpened(did, groupId, { epoch: keyEpoch, key }, author);
        else await noteUnopened(did, groupId, keyEpoch, author);
        return key ?? null;
      },
      GROUP_KEY_STEP ? (_, ...proof) => adopt(to, ...proof, readRoster) : undefined,
    );
    if (!account.sameAccount(session)) throw new Error('privacy group pull cancelled');
    if (received.status === 'held') {
      const owner = await getGroupOwnerAnon(session.did, groupId);
      const isByOwner = readHead(message, groupId).sender === owner;
      if (isByOwner) noteOwnersEpoch(groupId, received.keyEpoch);
      return hold(received.keyEpoch, message, to);
    }
    if (received.status === 'ok') await merge(session.did, received.item, isLive);
    return 'done';
  }

  /**
   * Adds a member's message to the group's chat. If it is a read receipt, marks own messages as
   * read instead.
   */
  async function take(
    message: Message,
    to: Recipient,
    readRoster: () => Promise<Roster>,
    isLive = false,
  ): Promise<Intake> {
    const receipt = parsePrivacyReadReceipt(message);
    if (!receipt) return open(message, to, readRoster, isLive);
    await applyReceipt(receipt, to, readRoster);
    return 'done';
  }

  function answer(message: Message, isLive: boolean): void {
    const request = parsePrivacyKeyReq(message);
    if (request) keys.answerPrivacyKeyReq(message, request, isLive);
  }

  return {
    async takeLive(message: Message, to: Recipient): Promise<LiveIntake> {
      const { groupId, identity } = to;
      const { sender, kind } = readHead(message, groupId);
      if (kind === 'key') await keys.claimPrivacyKeyUpdate(message, true);
      if (kind === 'request') answer(message, true);
      if (kind === 'key' || kind === 'foreign') return 'taken';
      // This phone's list of members may lack a newcomer, so the store has to be asked about
      // unknown senders.
      const member = memberIn(cachedPrivacyRoster(groupId, identity), sender);
      const isOwn = sender === bytesToHex(identity.sign.publicKey);
      if (!isOwn && member?.status !== 'active') return 'ask';
      if (kind === 'request') return 'taken';
      const readRoster = async () => (await getPrivacyRoster(groupId, identity)).members;
      await take(message, to, readRoster, true);
      return 'taken';
    },

    readerOf(to: Recipient): GroupReader {
      const { session, groupId, identity } = to;
      let roster: ReturnType<typeof getPrivacyRoster> | undefined;

      async function readRoster(): Promise<Roster> {
        roster ??= getPrivacyRoster(groupId, identity);
        return (await roster).members;
      }

      /**
       * If this user was removed, the store no longer tells them who the members are. It only keeps
       * messages of members, so the sender must be one.
       */
      async function isMember(sender: string): Promise<boolean> {
        if (memberIn(cachedPrivacyRoster(groupId, identity), sender)) return true;
        const members = await readRoster().catch((error) => {
          if (!hasCode(error, 'ERR_NOT_MEMBER')) throw error;
        });
        return !members || memberIn(members, sender) !== undefined;
      }

      return {
        newPage(): void {
          roster = undefined;
        },
        async prepare() {},

        async process(message) {
          const { sender, kind } = readHead(message, groupId);
          if (kind === 'key') return takeStoredKey(message, to);
          if (kind === 'request') answer(message, false);
          if (kind !== 'content') return 'done';
          if (!(await isMember(sender))) return { doubt: { sender, word: NO_MEMBER } };
          return take(message, to, readRoster);
        },

        async isStillSaid({ sender, word }) {
          if (typeof word === 'string') return !(await isMember(sender));
          // Nobody can be muted in a private group, so `mutedAt` never occurs here. The check only
          // tells TypeScript that `word` has an `epoch`.
          return 'mutedAt' in word || !(await mayGetKey(word.epoch, await readRoster(), to));
        },

        async revisit(epochs) {
          const members = cachedPrivacyRoster(groupId, identity);
          let isNews = false;
          for (const epoch of epochs) {
            const isOver = !isReadable(epoch, members, identity);
            if (isOver || (await isKeyNew(session.did, groupId, epoch))) isNews = true;
            else if (!(await keys.noteMissingPrivacyKey(groupId, epoch))) isNews = true;
          }
          return isNews;
        },
      };
    },
  };
}

const memberIn = (members: Roster, signPubHex: string): PrivacyGroupMember | undefined =>
  members.find(({ signPub }) => signPub === signPubHex);

function isReadable(keyEpoch: number, members: Roster, { sign }: GroupIdentity): boolean {
  const own = memberIn(members, bytesToHex(sign.publicKey));
  const first = own?.status === 'active' ? own.joinedEpoch : undefined;
  return heldMessageDisposition(keyEpoch, 'privacy', first) === 'wait';
}

type Head = { sender: string; kind: 'key' | 'request' | 'content' | 'foreign' };

/**
 * The signing key that the message names as its sender, and the kind of message. "foreign": it
 * isn't for this group.
 */
function readHead({ messageType, messageContent }: Message, groupId: string): Head {
  if (messageType === MSG_TYPE.PRIVACY_KEY_UPDATE) return { sender: '', kind: 'key' };
  const content = attempt(() => decodePrivacyGroupMessage(messageContent));
  if (!content || bytesToHex(content.groupId) !== groupId) return { sender: '', kind: 'foreign' };
  const { signPub, ciphertext, msgType } = content;
  const isRequest = ciphertext.length === 0 && msgType !== MSG_TYPE.READ;
  return { sender: bytesToHex(signPub), kind: isRequest ? 'request' : 'content' };
}

const nobody = (error: unknown): Roster => {
  logFailure('[privacy] roster read for a new epoch failed:')(error);
  return [];
};

/** Reads received bytes. Returns null if they are damaged or the key is wrong. */
function attempt<T>(read: () => T): T | null {
  try {
    return read();
  } catch {
    return null;
  }
}
