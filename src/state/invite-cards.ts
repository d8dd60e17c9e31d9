import { useSyncExternalStore } from 'react';
import type { MessageRowId } from '@/services/chat/chat-records';
import { createInviteCardState } from '@/services/groups/normal/invite-card-state';
import { kvGet, kvSet } from './persist';

const cards = createInviteCardState({ kvGet, kvSet });

export const {
  hydrateInviteCardUsed,
  inviteCardUsed,
  inviteCardLocalStatus,
  markInviteCardUsed,
  markInviteCardRevoked,
  hasPendingInviteApplication,
  hasAppliedToGroup,
  submitInviteApplication,
  settlePendingInviteApplication,
} = cards;

export const useInviteCardUsed = (card: MessageRowId) =>
  useSyncExternalStore(cards.subscribe, () => inviteCardUsed(card));

export const useInviteCardLocalStatus = (card: MessageRowId | undefined) =>
  useSyncExternalStore(cards.subscribe, () => card && inviteCardLocalStatus(card));
