import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { CodedError, logFailure } from '@/lib/errors';
import { createSharedRuns } from '@/lib/shared-runs';
import type { MessageRowId, SendConfirmation, TextAttempt } from '@/services/chat/chat-records';
import type { LinkPreview } from '@/services/chat/link-preview';
import { sourceTextOf } from '@/services/chat/messages/message-ids';
import type { GroupIdentity } from '@/services/crypto';
import type { DeviceSession } from '@/services/e2ee/device-record';
import { isSteppedTo } from '@/services/groups/keys/group-key-chain';
import { currentGroupKey } from '@/services/groups/keys/group-keyring';
import { withoutPastRemovals } from '@/services/groups/keys/past-removals';
import { noteTextKey } from '@/services/groups/keys/unconfirmed-texts';
import { getGk } from '@/services/groups/privacy/privacy-gk';
import {
  checkPrivacyMember,
  getPrivacyGroup,
} from '@/services/groups/requests/privacy-group-requests';
import {
  cachedPrivacyRoster,
  getPrivacyRoster,
} from '@/services/groups/requests/privacy-group-roster';
import {
  type PrivacyGroupSending,
  publishPrivacyGroupEdit,
  publishPrivacyGroupMessage,
  publishPrivacyGroupReaction,
  publishPrivacyReadReceipt,
} from '@/services/groups/wire/privacy-group-transport';
import type { PrivacyReadMark } from '@/services/groups/wire/privacy-read-payload';
import { devTagFor } from '@/services/push/registration/device-tag';
import { groupAddr } from '@/services/relay/addresses';
import type { GroupFlowPorts } from '@/services/relay/groups/group-flow-ports';
import { asPseudonym, formerStampOf, publishText } from '@/services/relay/groups/group-sending';
import type { GroupKeyFlows } from '@/services/relay/groups/keys/group-key-flows';
import { steppedEpochs } from '@/services/relay/groups/keys/privacy/join-epochs';
import { isGone } from '@/services/relay/groups/keys/privacy/membership-checks';
import {
  anchorOf,
  encodeEdit,
  encodeReaction,
  type ReactionChange,
} from '@/services/relay/message-changes';
import { type EpochCatchUp, NO_KEY } from './epoch-catch-up';
import { newestGroupKey } from './newest-key';
import { runningFor } from './running-for';
import { createTextPublishing } from './text-publishing';
import type { RepeatedText } from './text-repeats';

const NOBODY = new Uint8Array();

interface PrivacySenderPorts extends Pick<GroupFlowPorts, 'account' | 'groupStore'> {
  epochs: EpochCatchUp;
  keys: Pick<GroupKeyFlows, 'keepPrivacyKeys' | 'maybeSendPrivacyKeyReq' | 'noteMissingPrivacyKey'>;
}

/** Sends what the user writes in private groups, without revealing who they are. */
export function createPrivacySenders({ account, groupStore, epochs, keys }: PrivacySenderPorts) {
  /**
   * Running recoveries of missing keys, for groups that the user owns. Several texts that can't be
   * sent without the key start only one.
   */
  const recoveries = createSharedRuns<void>();
  const publishReadable = createTextPublishing({
    ...{ account, epochs, catchUp },
    requireVoice: requireMember,
    sealingEpoch: async (groupId) => (await requireKey(groupId)).key.keyEpoch,
  });

  const isOwnerOf = (groupId: string): boolean => groupStore.getMyGroup(groupId)?.role === 'owner';

  const recoverAsOwner = (groupId: string): void =>
    void recoveries
      .run(groupId, () => keys.keepPrivacyKeys(groupId))
      .catch(logFailure('[privacy] owner key recovery failed:'));

  async function newestKey({ did }: DeviceSession, groupId: string, identity: GroupIdentity) {
    const members = cachedPrivacyRoster(groupId, identity);
    const active = members.filter(({ status }) => status === 'active');
    const isJoinEpoch = await steppedEpochs(did, groupId, members);
    const newest = Math.max(0, ...active.map(({ joinedEpoch }) => joinedEpoch));
    const isOwner = isOwnerOf(groupId);
    const joins = { kind: 'privacy', isOwner, newest, isJoinEpoch } as const;
    const key = await newestGroupKey(did, groupId, joins);
    return { key, isJoinEpoch };
  }

  /**
   * Returns the newest key. Fails if this device has none, or only one that it must not use, or if
   * the user has left the group.
   */
  async function requireKey(groupId: string) {
    const { session } = runningFor(account);
    const identity = await getGk(session.did, groupId);
    if (!identity) throw new CodedError('ERR_NOT_MEMBER', '本地无该隐私群匿名身份(gk)');
    const { key, isJoinEpoch } = await newestKey(session, groupId, identity);
    if (key) return { key, isJoinEpoch };
    if (isOwnerOf(groupId)) recoverAsOwner(groupId);
    throw new CodedError(NO_KEY, `[group] ${groupId} has no key here yet`);
  }

  /**
   * Asks the store for the group's newest epoch. Fails if this user was removed: their text would
   * otherwise wait for a key that nobody may give them.
   */
  async function readEpoch(groupId: string, { sign }: GroupIdentity): Promise<void> {
    const { exists, status } = await checkPrivacyMember(groupId, sign.publicKey);
    if (exists && status !== 'active') throw notMember(groupId);
  }

  async function catchUp(groupId: string): Promise<void> {
    const { session } = runningFor(account);
    const identity = await getGk(session.did, groupId);
    if (!identity) return;
    const isReached = async (epoch: number): Promise<boolean> => {
      const { key, isJoinEpoch } = await requireKey(groupId);
      return isSteppedTo(key.keyEpoch, epoch, isJoinEpoch);
    };
    await epochs.catchUp(session, groupId, {
      read: () => readEpoch(groupId, identity),
      readMembers: async () => {
        const { members } = await getPrivacyRoster(groupId, identity);
        return withoutPastRemovals(session.did, groupId, members);
      },
      isReached,
      askForKey: () => keys.maybeSendPrivacyKeyReq(groupId),
      noteMiss(epoch) {
        if (isOwnerOf(groupId)) return recoverAsOwner(groupId);
        if (groupStore.isGroupRecovering(groupId)) return;
        keys
          .noteMissingPrivacyKey(groupId, epoch)
          .catch(logFailure('[privacy] missing key not noted:'));
      },
    });
  }

  /**
   * Fails if this user is no longer a member, or the group was dissolved. Nobody tells people who
   * were removed, so the store is asked. In a dissolved group it still reports people as members,
   * so both are checked.
   */
  async function requireMember(groupId: string): Promise<void> {
    const identity = await getGk(runningFor(account).session.did, groupId);
    if (identity) {
      const [standing, group] = await Promise.all([
        checkPrivacyMember(groupId, identity.sign.publicKey),
        getPrivacyGroup(groupId),
      ]);
      if (!isGone(standing) && !group?.dissolved) return;
    }
    throw notMember(groupId);
  }

  /**
   * Prepares to send a text, an edit or a reaction. First tries to get the group's newest key: a
   * removed member may know an older one, and a newcomer may lack it. A text that waits for a key
   * gets its place in the conversation only when it is sent.
   */
  async function speakIn(
    groupId: string,
    act: '发送' | '编辑' | '回应',
    attempt: TextAttempt = {},
  ): Promise<{ sending: PrivacyGroupSending; sealing: { keyEpoch: number; key: Uint8Array } }> {
    await catchUp(groupId);
    const { session, transport } = runningFor(account);
    const identity = await getGk(session.did, groupId);
    if (!identity) {
      // The keys are deleted when a user leaves the group, so a user without keys doesn't count as
      // a member.
      throw new CodedError('ERR_NOT_MEMBER', `本地无该隐私群匿名身份(gk),无法${act}`);
    }
    const { key: sealing } = await requireKey(groupId);
    const former = formerStampOf(devOf(identity), attempt);
    const member = { did: session.did, groupId, identity };
    return { sending: await asPseudonym(transport, member, former), sealing };
  }

  return {
    async sendPrivacyGroup(
      groupId: string,
      text: string,
      attempt: TextAttempt = {},
    ): Promise<SendConfirmation> {
      const { session } = runningFor(account);
      const { sending } = await speakIn(groupId, '发送', attempt);
      const dev = devOf(sending.identity);
      const publish = async () =>
        publishPrivacyGroupMessage(sending, (await requireKey(groupId)).key, text);
      const isRepeated = attempt.order?.dev === dev;
      const sent = await publishText(sending, dev, attempt, (order) =>
        publishReadable(session, groupId, { order, isRepeated, publish }),
      ).catch(epochs.doubt(groupId));
      const group = groupId.slice(0, 8);
      console.log('[relay-service] ✓ 隐私群消息已发 group=', group, 'seq=', sent.seq);
      return { ...sent, deviceHex: bytesToHex(sending.identity.sign.publicKey) };
    },

    /** Sends a text again under its old number, because it was encrypted with a false key. */
    async repeatPrivacyText(groupId: string, text: RepeatedText): Promise<void> {
      const { order } = text;
      const { sending, sealing } = await speakIn(groupId, '发送', { order });
      await noteTextKey(runningFor(account).session.did, groupId, order.seq);
      // Members know a message of a private group by its original text.
      await publishPrivacyGroupMessage(sending, sealing, sourceTextOf(text));
    },

    async sendPrivacyGroupReactionWire(
      groupId: string,
      id: MessageRowId,
      emoji: string,
      change: ReactionChange,
    ): Promise<void> {
      const anchor = anchorOf(id, groupId);
      if (!anchor) return;
      const body = encodeReaction(anchor, id, emoji, change, NOBODY);
      const { sending, sealing } = await speakIn(groupId, '回应');
      await publishPrivacyGroupReaction(sending, sealing, body, anchor);
    },

    async sendPrivacyGroupEditWire(
      groupId: string,
      id: MessageRowId,
      text: string,
      preview?: LinkPreview,
      editedAt?: number,
    ): Promise<void> {
      const anchor = anchorOf(id, groupId);
      if (!anchor) return;
      const body = encodeEdit(anchor, { text, preview, editedAt });
      const { sending, sealing } = await speakIn(groupId, '编辑');
      await publishPrivacyGroupEdit(sending, sealing, body, anchor);
    },

    /**
     * Tells a private group which of its messages the user has read. `references` name these
     * messages.
     */
    async sendPrivacyGroupRead(
      groupId: string,
      marks: readonly PrivacyReadMark[],
      references: readonly string[],
    ): Promise<void> {
      const [session, transport] = [account.session(), account.transport()];
      if (!session || !transport || marks.length === 0) {
        throw new CodedError('ERR_PRIVACY_READ_OFFLINE');
      }
      const identity = await getGk(session.did, groupId);
      if (!identity) throw new CodedError('ERR_PRIVACY_READ_IDENTITY');
      const current = await currentGroupKey(session.did, groupId);
      if (!current) throw new CodedError('ERR_PRIVACY_READ_KEY');
      const sending = await asPseudonym(transport, { did: session.did, groupId, identity });
      const exact = { key: current.key, epoch: current.keyEpoch, references };
      const address = bytesToHex(groupAddr(hexToBytes(groupId)));
      const text = '取 dev_tag 失败,本条回执不带 ack_device(该设备可能重复收到推送)';
      const deviceTag = await devTagFor(address, identity.sign.publicKey).catch(
        logFailure(`[relay-service] ${text}:`),
      );
      await publishPrivacyReadReceipt(sending, marks, exact, deviceTag);
    },
  };
}

const notMember = (groupId: string): CodedError =>
  new CodedError('ERR_NOT_MEMBER', `[group] no member of ${groupId}`);

/**
 * What stands for the device in the `MessageOrder` of a private group's messages: the first half of
 * the sender's public signing key.
 */
const devOf = ({ sign }: GroupIdentity): string => bytesToHex(sign.publicKey).slice(0, 32);
