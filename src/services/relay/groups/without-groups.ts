import type { Did } from '@/lib/did';
import type { MeetingRecord, SendConfirmation } from '@/services/chat/chat-records';
import type { GroupMembership } from '@/services/groups/requests/group-types';

interface WithoutGroupsPorts {
  appendLocalGroupSystemMessage(groupId: string, text: string): void;
}

export type GroupFlows = ReturnType<typeof createWithoutGroups>;

/**
 * What the relay service does with groups until there are any: it answers as for an identity that is
 * in none. Each flow that comes takes its members over.
 */
export function createWithoutGroups({ appendLocalGroupSystemMessage }: WithoutGroupsPorts) {
  return {
    sendGroup: noKey as SendText,
    sendPrivacyGroup: noKey as SendText,
    sendGroupReactionWire: nothing,
    sendPrivacyGroupReactionWire: nothing,
    sendGroupEditWire: nothing,
    sendPrivacyGroupEditWire: nothing,
    sendGroupReadReceipt: nothing,
    sendPrivacyGroupRead: nothing,
    /** What can't be sent still shows on this device. */
    broadcastGroupSystem: async (groupId: string, text: string): Promise<void> =>
      appendLocalGroupSystemMessage(groupId, text),
    broadcastGroupMeetingRecord: nothing as (
      groupId: string,
      meeting: MeetingRecord,
    ) => Promise<void>,

    refreshGroupSubs(): void {},
    releaseGroupSubscriptions(): void {},
    clearGroupState(): void {},
    pullGroups: nothing,
    pullGroup: async (_groupId: string): Promise<boolean> => false,
    mergeGroupReaction: nothing,

    ingestGroupKey: nothing as TakeFrame,
    onGroupKeyReq: nothing as TakeFrame,
    distributeGroupKey: noKey as (
      groupId: string,
      members: readonly Did[],
      includeOwn?: boolean,
    ) => Promise<void>,
    rotateGroupKeyAfterKick: noKey as (
      groupId: string,
      epoch: number,
      removed: Did,
    ) => Promise<void>,
    admitMembers: noKey as (
      groupId: string,
      members: readonly { did: Did; membership?: GroupMembership }[],
      systemLine?: string,
    ) => Promise<void>,
    onGroupJoined: nothing as (groupId: string, ownerDid?: Did) => Promise<void>,
    recoverRestoredGroupKeys(_groupIds: readonly string[]): void {},

    onPrivacyGroupJoined: nothing as (groupId: string) => Promise<void>,
    kickAndRotatePrivacyGroup: noKey as (groupId: string, signPubHex: string) => Promise<void>,
    reconcilePrivacyMembership: nothing,
    sweepDissolvedPrivacyGroups: nothing,
    applyPrivacyLeave: nothing as (did: Did, groupId: string, admissionId: string) => Promise<void>,
  };
}

type SendText = (groupId: string, text: string, reuseSeq?: number) => Promise<SendConfirmation>;
type TakeFrame = (sender: Uint8Array, frame: Uint8Array) => Promise<void>;

const nothing = async (): Promise<void> => {};

/** The outbox keeps a message for which there is no key. */
async function noKey(): Promise<never> {
  throw new Error('[group] 无群钥');
}
