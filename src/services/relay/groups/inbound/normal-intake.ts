import { bytesToHex } from '@noble/hashes/utils.js';
import { bodyOf, type Did, type DidHex } from '@/lib/did';
import { hasCode, logFailure } from '@/lib/errors';
import { inParallel } from '@/lib/in-parallel';
import { idWithTextHash } from '@/services/chat/messages/message-ids';
import type { DeviceSession } from '@/services/e2ee/device-record';
import { heldMessageDisposition } from '@/services/groups/keys/group-key-chain';
import { firstReadableEpoch } from '@/services/groups/keys/group-key-serving';
import { getGroup } from '@/services/groups/requests/group-requests';
import { cachedGroupMembers, listMembers } from '@/services/groups/requests/group-roster';
import type { GroupMember } from '@/services/groups/requests/group-types';
import { highestEpoch, noteOwnersEpoch } from '@/services/groups/requests/known-epochs';
import { parseGroupMessage, parseGroupReceipt } from '@/services/groups/wire/group-transport';
import { isGroupReceiptType } from '@/services/groups/wire/group-wire-message';
import type { DecryptorDeps } from '@/services/relay/decryptor';
import { isMutedIn, isSinceJoining, memberIn } from '@/services/relay/groups/group-members';
import type { GroupKeyFlows } from '@/services/relay/groups/keys/group-key-flows';
import { MSG_TYPE } from '@/services/wire/message-types';
import type { Message } from '@/services/wire/relay-codec';
import { type GroupReader, type Intake, type LiveIntake, NO_MEMBER } from './intake';
import { createNormalMerge, type GroupSource, type NormalMergePorts } from './normal-merge';
import { createReadingKeys } from './reading-keys';

interface NormalIntakePorts extends NormalMergePorts {
  keys: Pick<GroupKeyFlows, 'recoverMissingGroupKey'>;
}

/** The receiving identity, and what it needs to decrypt messages. */
interface Recipient {
  session: DeviceSession;
  deps: DecryptorDeps;
}

const LOOK_UPS_AT_ONCE = 16;

export type NormalIntake = ReturnType<typeof createNormalIntake>;

/**
 * Takes in what comes for a normal group:
 *
 *     live, by an active member ......... decrypted and shown
 *     live, by anybody else or doubtful . the store is asked, which keeps only what members sent
 *     stored, by a member or former one . decrypted and shown, or held until its key is here
 *     stored, by a stranger ............. left out, with a doubt
 *     stored, with a wrong signature .... left out, with a doubt unless the sender's account key
 *                                         has fitted an earlier message
 *     stored, by somebody muted ......... left out, with a doubt
 *     stored, its key can't come ........ left out, with a doubt unless it was written before this
 *                                         user joined
 *
 * Only the store says who is a member or muted, which account key checks a signature, and which
 * epochs there are. It may lie, so a doubt is noted when its answer has excluded a message, and
 * `doubt-review` asks it again later.
 */
export function createNormalIntake(ports: NormalIntakePorts) {
  const { account, chats, groupStore, keys, normalGroups } = ports;
  const merge = createNormalMerge(ports);
  const isKeyNew = createReadingKeys();

  /** The sender, if this phone knows them as an active member. */
  function speakerIn(groupId: string, body: DidHex, self: Did): Sender | undefined {
    const member = memberIn(groupStore.getGroupMembers(groupId), body);
    if (body === bodyOf(self)) {
      // This user's role comes from the list of their groups, which is loaded before the lists of
      // members.
      const held = groupStore.getMyGroup(groupId);
      return held && { role: held.role, muteUntil: member?.muteUntil };
    }
    return member?.status === 'active' ? member : undefined;
  }

  function checkAccount({ session }: Recipient): void {
    if (!account.sameAccount(session)) throw new Error('group pull cancelled');
  }

  /**
   * Whether the epoch of a member's message exists. Members can write any number into a message,
   * and it must not wait for a key that never existed.
   */
  async function isEpochReached(groupId: string, keyEpoch: number): Promise<boolean> {
    if (keyEpoch > highestEpoch(groupId)) await getGroup(groupId);
    return keyEpoch <= highestEpoch(groupId);
  }

  function isReadable(groupId: string, keyEpoch: number, self: Did): boolean {
    const own = cachedGroupMembers(groupId, self).find(
      ({ memberRef, status }) => status === 'active' && bodyOf(memberRef) === bodyOf(self),
    );
    const first = own && firstReadableEpoch(own);
    return heldMessageDisposition(keyEpoch, 'normal', first) === 'wait';
  }

  function askForKey(groupId: string, keyEpoch?: number): void {
    const log = logFailure('[relay-service] 补缺失代次群钥失败', { group: groupId.slice(0, 8) });
    keys.recoverMissingGroupKey(groupId, keyEpoch).catch(log);
  }

  async function hold(
    groupId: string,
    keyEpoch: number,
    message: Message,
    { role }: Sender,
    self: Did,
  ): Promise<Intake> {
    const doubt = { sender: bytesToHex(message.sender), word: { epoch: keyEpoch } };
    if (!isReadable(groupId, keyEpoch, self)) {
      return isSinceJoining(groupStore, groupId, message) ? { doubt } : 'done';
    }
    if (role === 'owner') noteOwnersEpoch(groupId, keyEpoch);
    else if (!(await isEpochReached(groupId, keyEpoch))) return { doubt };
    askForKey(groupId, keyEpoch);
    // If the message shows that this owner's key is false, this asks for the right one, and finally
    // makes a new one.
    if (groupStore.getMyGroup(groupId)?.role === 'owner') askForKey(groupId);
    return { held: keyEpoch };
  }

  /**
   * Whether a receipt changes anything here. Most don't: they concern other people's texts, or
   * texts that somebody else has read already.
   */
  function isReceiptOfUse(
    groupId: string,
    { messageType, ackMarks = [] }: Message,
    { session }: Recipient,
  ): boolean {
    const id = messageType === MSG_TYPE.READ && chats.conversationIdForGroup(groupId);
    const conversation = id ? chats.getConversation(id) : undefined;
    const devices = new Set(ackMarks.map(({ senderDeviceId }) => bytesToHex(senderDeviceId)));
    const { messages = [], hasMore = false } = conversation ?? {};
    const named = messages.filter(
      ({ fromMe, sentDev, order }) =>
        fromMe && devices.has((sentDev ?? order?.dev ?? '').toLowerCase()),
    );
    // If the named texts aren't in memory, somebody may have read them only now.
    if (named.length === 0) return hasMore && devices.has(session.deviceId);
    return named.some(({ status }) => status !== 'read');
  }

  async function applyReceipt(groupId: string, message: Message, to: Recipient): Promise<Intake> {
    const { accountKeyOf, leaveOut } = createKeyLookUp(message, to);
    const receipt = await parseGroupReceipt(message, accountKeyOf);
    checkAccount(to);
    if (!receipt) return leaveOut();
    if (receipt.groupId === groupId && receipt.senderDid !== to.session.did) {
      chats.markGroupSentRead(groupId, receipt.marks);
    }
    return 'done';
  }

  async function open(
    groupId: string,
    message: Message,
    sender: Sender,
    source: GroupSource,
    to: Recipient,
  ): Promise<Intake> {
    const { did } = to.session;
    if (isGroupReceiptType(message.messageType)) {
      return isReceiptOfUse(groupId, message, to) ? applyReceipt(groupId, message, to) : 'done';
    }
    const { accountKeyOf, leaveOut } = createKeyLookUp(message, to);
    const received = await parseGroupMessage(message, did, accountKeyOf);
    checkAccount(to);
    if (received.status === 'dropped') return leaveOut();
    if (received.status === 'held') return hold(groupId, received.keyEpoch, message, sender, did);
    const { item } = received;
    const sentBy = bodyOf(item.senderDid);
    to.deps.proveAccountIk(sentBy);
    if (item.rawGroupId !== groupId) return 'done';
    // A message is named by its device and number. If a member uses the id of this phone, their
    // message gets another name here, because this phone's next texts need theirs.
    const isMisnamed = !item.fromMe && item.order.dev === to.session.deviceId;
    const named = isMisnamed ? { ...item, id: idWithTextHash(item) } : item;
    const outcome = await merge(named, sender, source);
    if (outcome === 'done') return outcome;
    return { doubt: { sender: sentBy, word: { mutedAt: item.ts } } };
  }

  return {
    async takeLive(groupId: string, message: Message, to: Recipient): Promise<LiveIntake> {
      const sender = speakerIn(groupId, bytesToHex(message.sender), to.session.did);
      if (!sender) return 'ask';
      const outcome = await open(groupId, message, sender, 'waku', to);
      return typeof outcome === 'object' && 'doubt' in outcome ? 'ask' : 'taken';
    },

    readerOf(groupId: string, to: Recipient): GroupReader {
      let roster: ReturnType<typeof listMembers> | undefined;
      let refresh: ReturnType<typeof normalGroups.refreshGroupState> | undefined;

      /**
       * Looks up a message's sender among the members and former members. Strangers are left out
       * before anybody looks for their account keys: that could fail every time, and the message
       * would be read again for ever.
       */
      async function findSender(body: DidHex): Promise<Sender | undefined> {
        const known = memberIn(groupStore.getGroupMembers(groupId), body);
        if (known) return known;
        roster ??= listMembers(groupId);
        const members = await roster.catch((error) => {
          if (!hasCode(error, 'ERR_NOT_MEMBER')) throw error;
        });
        // If this user was removed, the store no longer tells them who the members are. It only
        // keeps messages of members, so the sender must be one.
        return members ? memberIn(members, body) : { role: 'member' };
      }

      /** What the store says about a sender: their account key, or that they are no member. */
      async function wordOn(sender: DidHex): Promise<string> {
        if (!(await findSender(sender))) return NO_MEMBER;
        to.deps.doubtAccountIk(sender);
        return to.deps.getPeerAccountIk(sender);
      }

      return {
        newPage(): void {
          roster = undefined;
          refresh = undefined;
        },

        async prepare(messages) {
          const members = groupStore.getGroupMembers(groupId);
          const readable = messages.filter(
            (message) =>
              !isGroupReceiptType(message.messageType) || isReceiptOfUse(groupId, message, to),
          );
          const senders = new Set(readable.map(({ sender }) => bytesToHex(sender)));
          const known = [...senders].filter((body) => memberIn(members, body));
          await inParallel(LOOK_UPS_AT_ONCE, known, (body) =>
            to.deps.getPeerAccountIk(body).catch(() => {}),
          );
        },

        async process(message) {
          const body = bytesToHex(message.sender);
          const sender = await findSender(body);
          checkAccount(to);
          if (!sender) return { doubt: { sender: body, word: NO_MEMBER } };
          return open(groupId, message, sender, 'store', to);
        },

        async isStillSaid({ sender, word }) {
          if (typeof word === 'string') return word === (await wordOn(sender));
          const { did } = to.session;
          refresh ??= normalGroups.refreshGroupState(groupId, did);
          if ((await refresh).verdict === 'unknown') throw new Error('the store has not answered');
          if ('epoch' in word) {
            return !isReadable(groupId, word.epoch, did) || word.epoch > highestEpoch(groupId);
          }
          const member = memberIn(groupStore.getGroupMembers(groupId), sender);
          return isMutedIn(groupStore, groupId, member ?? { role: 'member' }, word.mutedAt);
        },

        async revisit(epochs) {
          const { did } = to.session;
          let isNews = false;
          for (const epoch of epochs) {
            const isOver = !isReadable(groupId, epoch, did);
            if (isOver || (await isKeyNew(did, groupId, epoch))) isNews = true;
            else askForKey(groupId, epoch);
          }
          return isNews;
        },
      };
    },
  };
}

type Sender = Pick<GroupMember, 'role' | 'muteUntil'>;

/** Looks up the account key of a message's sender. */
function createKeyLookUp(message: Message, { deps }: Recipient) {
  const sender = bytesToHex(message.sender);
  let word: string | undefined;

  return {
    async accountKeyOf(): Promise<string> {
      word = await deps.getPeerAccountIk(sender);
      return word;
    },

    /**
     * Leaves out a message that is damaged, or whose signature doesn't fit the sender's account
     * key. In the second case it is read again if the store later names another key, unless earlier
     * messages have proven the present one.
     */
    leaveOut(): Intake {
      if (word === undefined || deps.isAccountIkProven(sender)) return 'done';
      return { doubt: { sender, word } };
    },
  };
}
