import { canonicalDid, type Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { limitTime } from '@/lib/limit-time';
import type { currentCallState } from '@/services/call/device-store/call-store';
import { groupNameIn } from '@/services/chat/view/group-name';
import type { pendingInvite } from '@/services/conference/invites/pending-conference-invites';
import type { getPeerCard, lookUpNameForOthers } from '@/services/contacts/peer-profiles';
import type { getConversations } from '@/state/chats';
import type { PushSender } from './push-envelope';

/**
 * The time limit for looking up a name. A notification without a name is better than a late one.
 */
const LOOK_UP_MS = 3000;

interface IncomingCallerPorts {
  currentCallState(): Pick<ReturnType<typeof currentCallState>, 'meetingId' | 'peerDid'>;
  pendingInvite: typeof pendingInvite;
  getPeerCard: typeof getPeerCard;
  lookUpNameForOthers: typeof lookUpNameForOthers;
  getConversations: typeof getConversations;
}

/** Finds the names and DID of whoever calls or invites to a group meeting, for the notification. */
export function createIncomingCaller(ports: IncomingCallerPorts) {
  /**
   * Tells what a notification shows about a person. `groupName` is the group whose meeting they
   * invite to. Fails if `did` is invalid.
   */
  function identityOf(did: Did, groupName?: string): PushSender {
    const { nickname, username } = ports.getPeerCard(did) ?? {};
    return { did: canonicalDid(did), nickname, username, groupName };
  }

  return {
    /** If the person isn't known on this device, looks up the name, but only for a short time. */
    async lookUpIdentity(did: Did): Promise<PushSender> {
      const late = () => new Error(`${LOOK_UP_MS}ms`);
      await limitTime(ports.lookUpNameForOthers(did), LOOK_UP_MS, late).catch(
        logFailure('[push] 通知标题查名超时:'),
      );
      return identityOf(did);
    },

    /**
     * The person who calls or invites to the group meeting. Null if the call or invite has ended.
     */
    incomingCallerIdentity(meetingId: string): PushSender | null {
      const call = ports.currentCallState();
      if (call.peerDid && call.meetingId === meetingId) return identityOf(call.peerDid);

      const pending = ports.pendingInvite();
      if (pending?.invite.meetingId !== meetingId) return null;
      const groupName = groupNameIn(ports.getConversations(), pending.originGroupId);
      return identityOf(pending.inviterDid, groupName);
    },
  };
}
