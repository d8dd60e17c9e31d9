import { currentCallState } from '@/services/call/device-store/call-store';
import { pendingInvite } from '@/services/conference/invites/pending-conference-invites';
import { getPeerCard, lookUpNameForOthers } from '@/services/contacts/peer-profiles';
import { getConversations } from '@/state/chats';
import { createIncomingCaller } from './create-incoming-caller';

export const { lookUpIdentity, incomingCallerIdentity } = createIncomingCaller({
  currentCallState,
  pendingInvite,
  getPeerCard,
  lookUpNameForOthers,
  getConversations,
});
