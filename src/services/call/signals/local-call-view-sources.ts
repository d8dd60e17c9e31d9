import { currentCallState, subscribeCallState } from '@/services/call/device-store/call-store';
import { createLocalCallViewSources } from '@/services/call/view/create-local-call-view-sources';
import { conferenceState, subscribeConference } from '@/services/conference/conference-store';
import {
  pendingInvite,
  subscribePendingInvite,
} from '@/services/conference/invites/pending-conference-invites';
import { snapshotCallRefLinks, subscribeCallRefLinks } from './call-ref-links';

export const { readViewSources, subscribeViewSources } = createLocalCallViewSources({
  currentCallState,
  subscribeCallState,
  conferenceState,
  subscribeConference,
  pendingInvite,
  subscribePendingInvite,
  snapshotCallRefLinks,
  subscribeCallRefLinks,
});
