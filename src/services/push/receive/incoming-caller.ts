import { canonicalDid, type Did } from '@/lib/did';
import { currentCallState } from '@/services/call/store/call-store';
import { pendingInvite } from '@/services/conference/invites/pending-conference-invites';
import { getPeerCard } from '@/services/contacts/peer-profiles';
import { getConversations } from '@/state/chats';
import type { PushSender } from './push-envelope';

interface IncomingCallerPorts {
  currentCallState(): Pick<ReturnType<typeof currentCallState>, 'meetingId' | 'peerDid'>;
  pendingInvite: typeof pendingInvite;
  getPeerCard: typeof getPeerCard;
  getConversations: typeof getConversations;
}

/** Tells notifications who somebody is, in the same form as pushes do. */
export function createIncomingCaller(ports: IncomingCallerPorts) {
  /** Fails for anything that is no DID. */
  function identityOf(did: Did, groupName?: string): PushSender {
    const { nickname, username } = ports.getPeerCard(did) ?? {};
    return { did: canonicalDid(did), nickname, username, groupName };
  }

  const groupNameOf = (groupId: string): string | undefined =>
    ports
      .getConversations()
      .find((conversation) => conversation.kind === 'group' && conversation.groupId === groupId)
      ?.name?.trim() || undefined;

  return {
    identityOf,

    /** Who calls, or invites to a group meeting. Null once nobody does. */
    incomingCallerIdentity(meetingId: string): PushSender | null {
      const call = ports.currentCallState();
      if (call.peerDid && call.meetingId === meetingId) return identityOf(call.peerDid);

      const pending = ports.pendingInvite();
      if (pending?.invite.meetingId !== meetingId) return null;
      const inviter = pending.inviterDid || pending.invite.hostDid;
      return inviter ? identityOf(inviter, groupNameOf(pending.originGroupId)) : null;
    },
  };
}

export const { identityOf, incomingCallerIdentity } = createIncomingCaller({
  currentCallState,
  pendingInvite,
  getPeerCard,
  getConversations,
});
