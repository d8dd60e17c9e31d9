import { useSyncExternalStore } from 'react';
import { serverTimeNow } from '@/core/server-clock';
import { firstPageShown } from '@/platform/first-page';
import { wasReloaded } from '@/platform/was-reloaded';
import { createRingingInvite } from '@/services/call/runtime/ringing-invite';
import { sameCallRef } from '@/services/call/signals/call-ref-links';
import { incomingCallHints } from '@/services/call/signals/incoming-call-hints';
import * as answers from '@/services/call/signals/meeting-answers';
import { takeServerCheck } from '@/services/call/signals/server-checks';
import { groupNameIn } from '@/services/chat/view/group-name';
import * as control from '@/services/conference/conference-control';
import * as conference from '@/services/conference/conference-store';
import * as sessions from '@/services/conference/sessions/conference-sessions';
import { isUnaskedGroup } from '@/services/groups/normal/unasked-groups';
import * as chats from '@/state/chats';
import { isBlocked, subscribe as subscribeContacts } from '@/state/contacts';
import { getGroupMembers, getMyGroup } from '@/state/groups';
import { mayCall } from '@/state/may-call';
import { secureGet, secureRemove, secureSet } from '@/state/persist';
import * as admissions from './conference-admissions';
import { createConferenceInvites } from './create-pending-conference-invites';

export const {
  pendingInvite,
  subscribePendingInvite,
  conferenceAnsweredElsewhere,
  clearConferenceAnsweredElsewhere,
  freshPendingInvite,
  conferenceInviteRinging,
  noteInvite,
  answerPendingConference,
  markPendingInviteAutoJoin,
  clearPendingInvite,
  clearInviteForEndedMeeting,
  joinPendingInvite,
  bindConferenceAccount,
} = createConferenceInvites({
  ...{ admissions, answers, conference, control, sessions, sameCallRef, serverTimeNow },
  hints: incomingCallHints,
  isBlocked,
  subscribeContacts,
  takeServerCheck,
  mayCall,
  isMyGroup: (groupId) => getMyGroup(groupId) !== undefined,
  isUnaskedGroup,
  getGroupMembers,
  groupNameOf: (groupId) => groupNameIn(chats.getConversations(), groupId),
  wasReloaded,
  isAccountLoaded: chats.waitForLocalAccountData,
  openRingingInvite: (owner) =>
    createRingingInvite({
      ...{ kind: 'call.group_invite', owner, now: serverTimeNow },
      storage: { get: secureGet, set: secureSet, remove: secureRemove },
    }),
  // The functions below import modules only when they are needed, so that the app starts sooner.
  async isPrivateGroup(groupId, account) {
    const { getGk } = await import('@/services/groups/privacy/privacy-gk');
    return (await getGk(account, groupId)) !== null;
  },
  async refreshGroup(groupId, account) {
    const groups = await import('@/services/groups/normal/normal-group-service');
    return groups.refreshGroupState(groupId, account);
  },
  loadCall: () => import('@/services/call/device-store/call-store'),
  loadIngress: () => import('@/services/call/signals/call-event-ingress'),
  loadJoin: () => import('@/services/conference/sessions/conference-join'),
  async loadLifecycle() {
    const lifecycle = await import('@/services/conference/conference-lifecycle');
    const { unfinishedMeeting } = await import('@/services/conference/unfinished-meeting');
    return { installConferenceLifecycle: lifecycle.installConferenceLifecycle, unfinishedMeeting };
  },
  async loadRuntime() {
    await firstPageShown();
    return import('@/services/conference/conference-runtime');
  },
  setMeetingEndedNotifier: chats.setMeetingEndedNotifier,
});

export const usePendingInvite = () => useSyncExternalStore(subscribePendingInvite, pendingInvite);

export const useConferenceAnsweredElsewhere = () =>
  useSyncExternalStore(subscribePendingInvite, conferenceAnsweredElsewhere);
