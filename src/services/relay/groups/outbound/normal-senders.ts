import { GROUP_KEY_STEP } from '@/core/build-config';
import { bodyOf, type Did } from '@/lib/did';
import { CodedError, logFailure } from '@/lib/errors';
import { limitTime } from '@/lib/limit-time';
import { oncePer } from '@/lib/once-per';
import type { MessageRowId, SendConfirmation, TextAttempt } from '@/services/chat/chat-records';
import { parseMention } from '@/services/chat/codecs/mentions';
import type { ReceiptMark } from '@/services/chat/codecs/payloads';
import type { LinkPreview } from '@/services/chat/link-preview';
import { did16 } from '@/services/e2ee/device-signer';
import { chainPosition, isSteppedTo } from '@/services/groups/keys/group-key-chain';
import { isJoinSource, joinEpochsOf } from '@/services/groups/keys/group-key-serving';
import { currentGroupKey } from '@/services/groups/keys/group-keyring';
import { owedAdmissions } from '@/services/groups/keys/owed-admissions';
import { withoutPastRemovals } from '@/services/groups/keys/past-removals';
import { noteTextKey } from '@/services/groups/keys/unconfirmed-texts';
import { getGroup, getMembership } from '@/services/groups/requests/group-requests';
import { cachedGroupMembers, listMembers } from '@/services/groups/requests/group-roster';
import type { GroupMembership, GroupRecord } from '@/services/groups/requests/group-types';
import {
  type NormalGroupSending,
  publishGroupEdit,
  publishGroupMessage,
  publishGroupReaction,
  publishGroupReadReceipt,
} from '@/services/groups/wire/group-transport';
import type { HlcStamp } from '@/services/relay/addresses';
import type { GroupFlowPorts } from '@/services/relay/groups/group-flow-ports';
import { isMutedIn, memberIn } from '@/services/relay/groups/group-members';
import { asDevice, formerStampOf, publishText } from '@/services/relay/groups/group-sending';
import {
  anchorOf,
  encodeEdit,
  encodeReaction,
  type ReactionChange,
} from '@/services/relay/message-changes';
import { type EpochCatchUp, LOOK_MS, NO_KEY } from './epoch-catch-up';
import { newestGroupKey } from './newest-key';
import { runningFor } from './running-for';
import { createTextPublishing } from './text-publishing';
import type { RepeatedText } from './text-repeats';

interface NormalSenderPorts extends Pick<GroupFlowPorts, 'account' | 'groupStore'> {
  epochs: EpochCatchUp;
  /** Asks the group's members for the key of the given epoch, or for the newest one. */
  askForKey(groupId: string, epoch?: number): void;
  /**
   * Asks the group's members for the key that has replaced the one on this device. Without it, this
   * user's text can't be sent.
   */
  recoverReplacedKey(groupId: string): void;
}

/** Sends texts, changes, reactions and receipts of this device to normal groups. */
export function createNormalSenders({
  account,
  groupStore,
  epochs,
  askForKey,
  recoverReplacedKey,
}: NormalSenderPorts) {
  const publishReadable = createTextPublishing({
    ...{ account, requireVoice, epochs, catchUp },
    sealingEpoch: async (groupId) =>
      (await newestKey(runningFor(account).session.did, groupId))?.keyEpoch ?? 0,
  });

  const newestKey = (did: Did, groupId: string) =>
    newestGroupKey(did, groupId, {
      ...joinsOf(cachedGroupMembers(groupId, did)),
      isOwner: groupStore.getMyGroup(groupId)?.role === 'owner',
    });

  /**
   * Asks the store whether the whole group is muted, and whether this user is, and saves the
   * answers. Returns the group's record. Fails if the user is no longer a member, or the group was
   * dissolved.
   */
  async function readMutes(groupId: string, did: Did): Promise<GroupRecord | null> {
    const [group, membership] = await Promise.all([
      getGroup(groupId, { foreground: true }),
      getMembership(groupId, did),
    ]);
    if (group) groupStore.setMuteAllUntil(groupId, group.muteAllUntil);
    const own = groupStore
      .getGroupMembers(groupId)
      .find(({ memberRef }) => bodyOf(memberRef) === bodyOf(did));
    const { muteUntil = 0 } = membership ?? {};
    // This user's mute is only saved if it has changed, because saving it cancels a running refresh
    // of the group's members.
    if (own && (own.muteUntil ?? 0) !== muteUntil) {
      groupStore.upsertGroupMember({ ...own, muteUntil });
    }
    if (group?.dissolved || (membership && membership.status !== 'active')) {
      throw new CodedError('ERR_NOT_MEMBER', `[group] no member of ${groupId}`);
    }
    return group;
  }

  /** Returns the newest key. Fails if this device has none, or only one that it must not use. */
  async function requireKey(did: Did, groupId: string) {
    const key = await newestKey(did, groupId);
    if (key) return key;
    // The owner's device searches for the missing key, and creates a new one if nobody has it.
    if (groupStore.getMyGroup(groupId)?.role === 'owner') askForKey(groupId);
    throw new CodedError(NO_KEY, `[group] ${groupId} has no key here yet`);
  }

  function catchUp(groupId: string): Promise<void> {
    const { session } = runningFor(account);
    const { did } = session;
    const isReached = async (epoch: number): Promise<boolean> => {
      const key = await requireKey(did, groupId);
      const { isJoinEpoch } = joinsOf(cachedGroupMembers(groupId, did));
      return isSteppedTo(chainPosition('normal', key.keyEpoch), epoch, isJoinEpoch);
    };
    return epochs.catchUp(session, groupId, {
      read: () => readMutes(groupId, did),
      readMembers: async () => withoutPastRemovals(did, groupId, await listMembers(groupId)),
      isReached,
      askForKey: (epoch) => askForKey(groupId, epoch),
      noteMiss: () => recoverReplacedKey(groupId),
    });
  }

  function isMuted(groupId: string, did: Did): boolean {
    const held = groupStore.getMyGroup(groupId);
    const own = memberIn(groupStore.getGroupMembers(groupId), did);
    // Until the list of groups is loaded, the user counts as the owner, who may write even while
    // the whole group is muted.
    const isOwner = held?.role !== 'member' || own?.role === 'owner';
    const { muteUntil } = own ?? {};
    return isMutedIn(groupStore, groupId, { role: isOwner ? 'owner' : 'member', muteUntil });
  }

  async function requireVoice(groupId: string): Promise<void> {
    const { did } = runningFor(account).session;
    await readMutes(groupId, did);
    if (isMuted(groupId, did)) {
      throw new CodedError('ERR_GROUP_MUTED', `[group] muted in ${groupId}`);
    }
  }

  /**
   * Fails if the user is muted, because the relay would take the text, but no member would show it.
   * A text that was refused isn't sent again. So if this device thinks that the user is muted, it
   * first asks the store whether that is still true.
   */
  async function catchUpUnlessMuted(groupId: string): Promise<void> {
    await catchUp(groupId);
    if (isMuted(groupId, runningFor(account).session.did)) await requireVoice(groupId);
  }

  /**
   * If this phone still has to send the group's newest key to new members, loads the list of
   * members. The list shows that the key changed when they joined. Otherwise, this phone might
   * encrypt with the older key, which they never get.
   */
  async function meetNewcomers(groupId: string): Promise<void> {
    const { session } = runningFor(account);
    const owed = GROUP_KEY_STEP ? await owedAdmissions(session.did, groupId) : [];
    if (owed.length > 0) {
      await limitTime(listMembers(groupId), LOOK_MS, () => new Error('no answer in time')).catch(
        logFailure('[group] 成员名单读取失败:'),
      );
    }
    if (!account.sameAccount(session)) throw new Error('group line account changed');
  }

  /**
   * Prepares to send a text, an edit or a reaction. First makes sure that this device has the
   * group's newest key: a removed member may know an older one, and a newcomer may lack it. A text
   * that waits for a key gets its place in the conversation only when it is sent.
   */
  async function speakIn(
    groupId: string,
    attempt: TextAttempt = {},
    look = catchUp,
  ): Promise<NormalGroupSending> {
    await look(groupId);
    const { session, transport } = runningFor(account);
    await requireKey(session.did, groupId);
    return asDevice(transport, session, groupId, formerStampOf(session.deviceId, attempt));
  }

  return {
    async sendGroup(
      groupId: string,
      text: string,
      attempt: TextAttempt = {},
    ): Promise<SendConfirmation> {
      const { session } = runningFor(account);
      const { deviceId } = session;
      // System lines, such as "Ann was removed", and records of meetings have no `keepOrder`. They
      // don't wait for the group's newest key, which may not exist yet.
      const isLine = !attempt.keepOrder;
      const sending = await speakIn(groupId, attempt, isLine ? meetNewcomers : catchUpUnlessMuted);
      const publish = () => publishGroupMessage(sending, text, parseMention(text)?.all);
      const isRepeated = attempt.order?.dev === deviceId;
      const sent = await publishText(sending, deviceId, attempt, (order) =>
        isLine ? publish() : publishReadable(session, groupId, { order, isRepeated, publish }),
      ).catch(epochs.doubt(groupId));
      console.log('[relay-service] ✓ 群消息已发 group=', groupId.slice(0, 8), 'seq=', sent.seq);
      return { ...sent, deviceHex: deviceId };
    },

    /** Sends a text again under its old number, because it was encrypted with a false key. */
    async repeatText(groupId: string, { order, text }: RepeatedText): Promise<void> {
      const sending = await speakIn(groupId, { order });
      await noteTextKey(sending.signer.did, groupId, order.seq);
      await publishGroupMessage(sending, text, parseMention(text)?.all);
    },

    async sendGroupReactionWire(
      groupId: string,
      id: MessageRowId,
      emoji: string,
      change: ReactionChange,
    ): Promise<void> {
      const anchor = anchorOf(id, groupId);
      if (!anchor) return;
      const sending = await speakIn(groupId);
      const body = encodeReaction(anchor, id, emoji, change, did16(sending.signer.did));
      await publishGroupReaction(sending, body, anchor);
    },

    async sendGroupEditWire(
      groupId: string,
      id: MessageRowId,
      text: string,
      anchorHlc?: HlcStamp,
      preview?: LinkPreview,
      editedAt?: number,
    ): Promise<void> {
      const anchor = anchorOf(id, groupId);
      if (!anchor) return;
      const body = encodeEdit(anchor, { text, preview, editedAt });
      const sending = await speakIn(groupId);
      await publishGroupEdit(sending, body, anchor, anchorHlc);
    },

    /**
     * Tells a group which of its messages the user has read. Returns true if the receipt was sent.
     * Never fails.
     */
    async sendGroupReadReceipt(groupId: string, marks: readonly ReceiptMark[]): Promise<unknown> {
      const [session, transport] = [account.session(), account.transport()];
      if (!session || !transport || marks.length === 0) return false;
      const send = async () => {
        const sending = await asDevice(transport, session, groupId);
        const key = await currentGroupKey(session.did, groupId);
        await publishGroupReadReceipt(sending, key?.keyEpoch ?? 0, marks);
      };
      return send().then(() => true, logFailure('[relay-service] 群已读回执发送失败(忽略):'));
    },
  };
}

const joinsOf = oncePer((members: readonly GroupMembership[]) => {
  const active = members.filter(
    ({ source, status }) => isJoinSource(source) && status === 'active',
  );
  return {
    kind: 'normal' as const,
    newest: Math.max(0, ...active.map(({ joinedEpoch }) => joinedEpoch)),
    isJoinEpoch: joinEpochsOf(members),
  };
});
