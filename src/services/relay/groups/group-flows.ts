import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { decodeGroupReceipt } from '@/services/chat/codecs/payloads';
import { subscribeReplacedKeys } from '@/services/groups/keys/group-keyring';
import { traceKey } from '@/services/groups/keys/key-trace';
import type { GroupFlowPorts } from './group-flow-ports';
import { memberIn } from './group-members';
import { createGroupHistory, type GroupHistory } from './inbound/group-history';
import { createGroupTopics } from './inbound/group-topics';
import { createLiveTextReview } from './inbound/live-text-review';
import { createNormalIntake } from './inbound/normal-intake';
import { createPrivacyIntake } from './inbound/privacy-intake';
import { createGroupKeyFlows, type GroupKeyFlows } from './keys/group-key-flows';
import { createEpochCatchUp } from './outbound/epoch-catch-up';
import { createGroupBroadcasts } from './outbound/group-broadcasts';
import { createNormalSenders } from './outbound/normal-senders';
import { createPrivacySenders } from './outbound/privacy-senders';
import { createTextRepeats } from './outbound/text-repeats';

export type GroupFlows = ReturnType<typeof createGroupFlows>;

/**
 * What the relay service does in groups. Each group has a topic on the relay, and a store that
 * keeps what its members publish there. The parts between these and the chats are files in
 * `outbound`, `inbound` and `keys`:
 *
 *     chats ── senders, broadcasts ──> topic ──> store
 *                                        │         │
 *                                      topics   history ── now and then, or when it's unclear if a
 *                                        │         │       live message's sender may write here
 *     chats <──────────── merge <────── intake <───┘
 *                                        │
 *                                       keys ── which members give each other
 */
export function createGroupFlows(ports: GroupFlowPorts) {
  const { account, chats, chatStore, groupStore, calls } = ports;
  const { normalGroups, privacyGroups } = ports;
  const epochs = createEpochCatchUp(account);
  const { repeatText, ...normalSenders } = createNormalSenders({
    account,
    groupStore,
    epochs,
    askForKey(groupId, epoch) {
      const log = logFailure('[relay-service] 补缺失代次群钥失败', { group: groupId.slice(0, 8) });
      keys.recoverMissingGroupKey(groupId, epoch).catch(log);
    },
    recoverReplacedKey: (groupId) => keys.recoverReplacedKey(groupId),
  });
  const { sendGroup } = normalSenders;
  const { sendOwedLines, ...broadcasts } = createGroupBroadcasts({
    account,
    chats,
    groupStore,
    sendGroup,
  });
  // The code for keys gets functions of the code for messages, and the other way round: a new key
  // makes messages readable, and a message can show that a key is missing.
  const keys: GroupKeyFlows = createGroupKeyFlows(ports, {
    refreshGroupSubs: () => topics.refreshGroupSubs(),
    // Reads the group's messages and its list of members, because a new key may mean that somebody
    // was removed.
    pullGroup: (groupId) => history.pullWithMembers(groupId),
    readToEnd: (groupId) => history.readToEnd(groupId),
    broadcastGroupSystem: broadcasts.broadcastGroupSystem,
    sendOwedLines,
  });
  const normal = createNormalIntake({
    ...{ account, chats, chatStore, groupStore, normalGroups, calls, keys },
    lookUpNameForOthers: ports.lookUpNameForOthers,
    followNews: (groupId) => history.followNews(groupId),
  });
  const privacy = createPrivacyIntake({ account, chats, groupStore, keys });
  const { repeatPrivacyText, ...privacySenders } = createPrivacySenders({
    ...{ account, groupStore, epochs, keys },
  });
  const repeatLostTexts = createTextRepeats({ account, chats, repeatText, repeatPrivacyText });
  subscribeReplacedKeys((groupId) => {
    traceKey('replaced', groupId);
    void repeatLostTexts(groupId);
  });
  const reviewLiveTexts = createLiveTextReview({ account, chats, groupStore });
  const history: GroupHistory = createGroupHistory({
    account,
    chats,
    chatStore,
    groupStore,
    normalGroups,
    privacyGroups,
    keys,
    normal,
    privacy,
    reviewLiveTexts,
    repeatLostTexts,
  });
  const { askStore, followNews: _, forgetPulls, pullWithMembers: __, ...pulls } = history;
  const topics = createGroupTopics({
    account,
    chatStore,
    groupStore,
    keys,
    normal,
    privacy,
    askStore,
  });

  return {
    ...normalSenders,
    ...privacySenders,
    ...broadcasts,
    ...topics,
    ...pulls,
    ...keys,
    reviewLiveTexts,

    /** Leaves a group on this device too, after the user has left it on another one. */
    applyLeave: privacyGroups.applyPrivacyLeave,

    /**
     * Marks texts of this user as read by a member of the group. Anybody can send such a receipt,
     * so it only counts if its sender is a member.
     */
    applyMemberReceipt(sender: Did, frame: Uint8Array): void {
      const { groupId, marks } = decodeGroupReceipt(frame);
      const member = memberIn(groupStore.getGroupMembers(groupId), sender);
      if (member?.status === 'active') chats.markGroupSentRead(groupId, marks);
    },

    /**
     * Makes the next text to each group ask the store again which key is the newest. Call this
     * after a connection loss, because members may have changed.
     */
    forgetEpochLooks: epochs.forgetLooks,

    /**
     * Forgets which pulls are running and which keys this device was looking for, because messaging
     * stops.
     */
    clearGroupState(): void {
      forgetPulls();
      epochs.forgetLooks();
      keys.clearKeyState();
    },
  };
}
